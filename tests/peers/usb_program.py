#!/usr/bin/env python3
"""Stand-in of the program that gives the host virtual USB devices.

It is started as `QMUsb` and listens on the abstract socket of that name. Each device says hello
when it is attached, and returns what is sent to it. USB_FAULT in the environment makes it

    die      end at the first attach
    deaf     never listen, nor end when asked to
    slow     take half a second for each attach
    mute     answer no detach
    hang     neither read nor answer, after the first attach
    flood    send a thousand frames of nobody's device, and nonsense, before each answer
"""

import json
import os
import signal
import socket
import struct
import sys
import time

FAULT = os.environ.get("USB_FAULT", "")
JSON, DATA = 2, 3
PING, INIT, ATTACH, DETACH = 1, 2, 512, 513


def device_data(device, kind, payload):
    name = device.encode() + b"\0"
    return struct.pack("<HHBI", 0, len(name), kind, len(payload)) + name + payload


def main():
    if FAULT == "deaf":
        signal.signal(signal.SIGINT, signal.SIG_IGN)
        time.sleep(60)
    listener = socket.socket(socket.AF_UNIX)
    listener.bind("\0" + sys.argv[0])
    listener.listen()
    link, _ = listener.accept()
    stream = link.makefile("rb")

    def send(kind, body):
        link.sendall(struct.pack("<BI", kind, len(body)) + body)

    def answer(command, **more):
        send(JSON, json.dumps({"cmd": -command, "result": 0, **more}).encode() + b"\0")

    while header := stream.read(5):
        kind, size = struct.unpack("<BI", header)
        body = stream.read(size)
        if kind == DATA:
            send(DATA, body)
            continue
        request = json.loads(body.rstrip(b"\0"))
        command, device = request["cmd"], request.get("hardware_id", "")
        if command == ATTACH and FAULT == "die":
            sys.exit(3)
        if command == ATTACH and FAULT == "hang":
            time.sleep(60)
        if command == ATTACH and FAULT == "slow":
            time.sleep(0.5)
        if FAULT == "flood":
            for _ in range(1000):
                send(DATA, device_data("nobody's", 7, bytes(3000)))
                send(JSON, b"{nonsense\0")
        if command == INIT:
            answer(command)
        elif command == ATTACH or command == DETACH and FAULT != "mute":
            answer(command, hardware_id=device)
            if command == ATTACH:
                send(DATA, device_data(device, 7, b"hello"))


if __name__ == "__main__":
    try:
        main()
    except (KeyboardInterrupt, OSError):
        pass
