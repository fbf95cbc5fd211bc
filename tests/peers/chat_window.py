"""Stand-in of the chat window: shows the lines of viewers on its standard output, and answers each
in capitals."""

import socket
import struct

MAGIC = 0x69515A50
LINE, ANSWER = 34, 38

service = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
service.connect("\0QMChat.sock")
while head := service.recv(16, socket.MSG_WAITALL):
    _, kind, in_session, size = struct.unpack("<IIII", head)
    data = service.recv(size, socket.MSG_WAITALL) if size else b""
    if kind != LINE:
        continue
    session, user, text = data.split(b"\0")[:3]
    print(user.decode(), text.decode(), flush=True)
    if text:
        answer = b"\0".join((session, user, text.upper(), b""))
        service.sendall(struct.pack("<IIiI", MAGIC, ANSWER, in_session, len(answer)) + answer)
