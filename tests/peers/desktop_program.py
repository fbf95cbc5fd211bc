"""Stand-in of the desktop program, which a host starts for its user as "QMStreamer".

It answers the question whether a viewer may connect with the word in the file "answer" beside it;
without the file it stays silent.
"""

import pathlib
import socket
import struct

HELLO, MESSAGE = 0x69515A52, 0x69515A50
ASKED, READY, ANSWER = 24, 29, 30
ANSWERS = {"accept": -3, "reject": -2}

name = b"QMStreamer"
service = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
service.connect("\0QMFeature.sock")
service.sendall(struct.pack("<II", HELLO, len(name)) + name)
service.recv(8, socket.MSG_WAITALL)
service.sendall(struct.pack("<IIiI", MESSAGE, READY, 0, 0))
while head := service.recv(16, socket.MSG_WAITALL):
    _, kind, _, size = struct.unpack("<IIII", head)
    if size:
        service.recv(size, socket.MSG_WAITALL)
    file = pathlib.Path(__file__).parent / "answer"
    if kind == ASKED and file.exists():
        service.sendall(struct.pack("<IIiI", MESSAGE, ANSWER, ANSWERS[file.read_text()], 0))
