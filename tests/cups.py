"""A CUPS server of the tests' own, with cups-pdf as its printers' back end."""

import pathlib
import shutil
import subprocess

from machine import wait_for


def start_cups(processes, **settings):
    """Needs private namespaces: nothing that it changes is left behind."""
    for place in ("etc/cups", "var/log/cups", "var/cache/cups", "var/spool/cups",
                  "var/spool/cups-pdf"):
        own = pathlib.Path("/run/cups-test", place)
        shutil.copytree(f"/{place}", own)
        subprocess.run(["mount", "--bind", own, f"/{place}"], check=True)
    for log in pathlib.Path("/var/log/cups").iterdir():
        log.unlink()
    with open("/etc/cups/cupsd.conf", "a") as out:
        out.writelines(f"{name} {value}\n" for name, value in settings.items())
    processes.spawn("cupsd", "-f", stderr=subprocess.DEVNULL)
    if not wait_for(lambda: subprocess.run(
            ["lpstat", "-r"], capture_output=True, env={"LANG": "C"}).stdout
            .startswith(b"scheduler is running")):
        raise TimeoutError("CUPS did not start")


def has_queue(name):
    """One that takes documents."""
    answer = subprocess.run(["lpstat", "-a", name], capture_output=True, env={"LANG": "C"})
    return answer.stdout.startswith(f"{name} accepting requests".encode())
