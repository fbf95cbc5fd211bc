"""Stand-in of the screencast program: films the user's X display, which takes the place of a
Wayland desktop, into shared memory, and does what the service tells it.

Installed as QMPortal, with `install` also what starts and ends it in place of systemd.
"""

import json
import os
import pathlib
import socket
import struct
import subprocess
import sys
import threading

FRAMES = pathlib.Path("/dev/shm/quillmere_monitor_screen")
SYSTEMD_RUN = """#!/usr/bin/python3
import os, subprocess, sys
options = dict(word.split("=", 1) for word in sys.argv[1:] if word.startswith("--"))
words = iter([word for word in sys.argv[1:] if not word.startswith("--")])
environment = {"PATH": os.environ["PATH"]}
for word in words:
    if word != "-E":
        break
    name, _, value = next(words).partition("=")
    environment[name] = value
program = subprocess.Popen([word], env=environment, start_new_session=True,
                           user=int(options["--uid"]), group=int(options["--gid"]), extra_groups=[],
                           stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
                           stderr=subprocess.DEVNULL)
with open("/run/QMPortal.new", "w") as file:
    file.write(str(program.pid))
os.rename("/run/QMPortal.new", "/run/QMPortal.pid")
"""
SYSTEMCTL = """#!/bin/sh
[ "$1" = stop ] || exit 0
kill -KILL -"$(cat /run/QMPortal.pid)"
"""


def install(program_dir, tools):
    """`tools`: a directory that comes first in the service's PATH."""
    for path, text in ((program_dir / "QMPortal", pathlib.Path(__file__).read_text()),
                       (tools / "systemd-run", SYSTEMD_RUN), (tools / "systemctl", SYSTEMCTL)):
        path.write_text(text if text.startswith("#!") else f"#!/usr/bin/python3\n{text}")
        path.chmod(0o755)


def pid():
    return int(pathlib.Path("/run/QMPortal.pid").read_text())


def film(width, height):
    grab = subprocess.Popen(
        ["ffmpeg", "-loglevel", "error", "-f", "x11grab", "-framerate", "30", "-video_size",
         f"{width}x{height}", "-i", os.environ["DISPLAY"], "-f", "rawvideo", "-pix_fmt", "bgra",
         "pipe:1"], stdin=subprocess.DEVNULL, stdout=subprocess.PIPE)
    size = width * height * 4
    FRAMES.unlink(missing_ok=True)
    with FRAMES.open("wb", buffering=0) as frames:
        frames.write(struct.pack("<BiiII16xiI3x", 0, 0, 0, width, height, width * 4, size))
        while picture := grab.stdout.read(size):
            os.pwrite(frames.fileno(), picture, 44)


def main():
    geometry = subprocess.run(["xdpyinfo"], capture_output=True, text=True, check=True).stdout
    width, height = map(int, geometry.split("dimensions:")[1].split()[0].split("x"))
    listener = socket.socket(socket.AF_UNIX)
    listener.bind("\0" + os.path.abspath(sys.argv[0]))
    listener.listen()
    service, _ = listener.accept()
    layout = json.dumps({"outputs": [{
        "name": "screen", "output_width": width, "output_height": height, "scale_factor": 1,
        "fractal_scale_factor": 1.0}]}).encode()
    service.sendall(struct.pack("<iiI", 0, 0, len(layout)) + layout)
    while header := service.recv(12, socket.MSG_WAITALL):
        command, _, size = struct.unpack("<iiI", header)
        argument = service.recv(size, socket.MSG_WAITALL)
        if command == 0:
            threading.Thread(target=film, args=(width, height), daemon=True).start()
        elif command == 4:
            with (pathlib.Path(os.environ["XDG_RUNTIME_DIR"]) / "resolutions").open("a") as out:
                print(*struct.unpack_from("<2i", argument, 32), file=out)


if __name__ == "__main__":
    main()
