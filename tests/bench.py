"""Measures the optimised build and prints one table.

Usage: bench.py STAGE BUILD_DIR
"""

import contextlib
import json
import os
import pathlib
import shutil
import statistics
import subprocess
import sys
import tempfile
import time

from host import Cloud, Host
from machine import SYSTEM_BUS, Desktop, Processes, enter_namespaces, start_bus
from viewer import Viewer

IDLE_SECONDS = 20
SESSIONS = 10


def run(program, *arguments):
    return subprocess.run([program, *arguments], stdout=subprocess.PIPE, text=True,
                          check=True).stdout


def table(*command):
    """Rows of a benchmark: (name, value), and its ratios."""
    lines = run(*command).splitlines()
    return ([line.split("\t") for line in lines if "\t" in line],
            [line for line in lines if line.startswith("ratio ")])


def throughput(build):
    """Frames of a relay connection, and their ratio to plain TLS."""
    report = json.loads(run(build / "src/relay/relay_benchmark", "--benchmark_min_time=1",
                            "--benchmark_format=json"))
    rows, ratios = [], []
    for result in report["benchmarks"]:
        size = result["name"].split("/")[1]
        rows.append((f"relay, frames of {size} bytes",
                     f"{result['bytes_per_second'] / 1e6:.0f} MB/s"))
        ratios.append(f"ratio tls_{size} {result['ratio']:.2f}")
    return rows, ratios


def files(build):
    """File transfers. Their files lie in memory if it has room, or the disk would be measured."""
    place = "/dev/shm" if shutil.disk_usage("/dev/shm").free > 4 << 30 else tempfile.gettempdir()
    return table("env", f"TMPDIR={place}", build / "src/transfer/transfer_benchmark")


def service(stage):
    """What the service costs while nobody uses it, and how soon a viewer sees a picture."""
    with contextlib.ExitStack() as ends:
        place = pathlib.Path(tempfile.mkdtemp(prefix="bench-"))
        ends.callback(shutil.rmtree, place, ignore_errors=True)
        processes = Processes()
        ends.callback(processes.end)
        start_bus(processes, SYSTEM_BUS)
        desktop = Desktop("ann", 4711, size=(1920, 1080))
        ends.callback(desktop.end)
        desktop.activate()
        cloud = Cloud(place)
        ends.callback(cloud.end)
        host = Host(stage, place / "program", cloud)
        ends.callback(host.end)
        process = host.start()
        cloud.backend.wait_for("POST /service")
        time.sleep(5)

        def cpu_seconds():
            fields = pathlib.Path(f"/proc/{process.pid}/stat").read_text().rsplit(")", 1)[1].split()
            return sum(map(int, fields[11:13])) / os.sysconf("SC_CLK_TCK")

        def load(meanwhile):
            begin, before = time.monotonic(), cpu_seconds()
            while time.monotonic() < begin + IDLE_SECONDS:
                meanwhile()
            return (cpu_seconds() - before) / (time.monotonic() - begin)

        idle = load(lambda: time.sleep(1))
        memory = host.usage()[2] / 1024

        starts = []
        for _ in range(SESSIONS):
            cloud.relay.wait_for("command")  # the host opens the next one after a second
            begin = time.monotonic()
            session = Viewer(cloud.relay).open()
            session.frame()
            starts.append(time.monotonic() - begin)
            session.end()

        session = Viewer(cloud.relay).open()
        idle_viewer = load(session.frame)
        session.end()
        return [("idle, of one core", f"{idle:.2%}"), ("idle, memory", f"{memory:.0f} MiB"),
                ("idle viewer, of one core", f"{idle_viewer:.2%}"),
                ("session start to first picture, median",
                 f"{statistics.median(starts) * 1000:.0f} ms")]


def main():
    stage, build = map(pathlib.Path, sys.argv[1:3])
    rows, ratios = table(build / "src/media/media_benchmark")
    for part in (throughput(build), files(build), (service(stage), [])):
        rows += part[0]
        ratios += part[1]
    for name, value in rows:
        print(f"{name:<42}{value:>12}")
    print(*ratios, sep="\n")


if __name__ == "__main__":
    enter_namespaces()
    main()
