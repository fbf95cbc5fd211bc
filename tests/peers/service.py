"""Stand-in of the service, as the desktop programs see it: its sockets and its status."""

import hashlib
import socket
import struct
import subprocess
import time

HELLO, MESSAGE = 0x69515A52, 0x69515A50
LOGIN, EXIT, RETRY, UPLOAD, CODE, CODE_ERROR = 0, 11, 13, 14, 17, 18
CLOSE_SESSION, TERMINATE = 33, 6
CHAT_LINE, TRANSCRIPT, CHAT_READY, CHAT_EXIT, CHAT_REPLY, CHAT_CLOSED, TRANSCRIPT_DONE = range(34, 41)

NAME, PATH, STATUS = ("com.quillmere.streamer.KIV", "/com/quillmere/streamer/KIV",
                      "com.quillmere.streamer.Status")
PROPERTIES = {"BackendConnected": "false", "RelayConnected": "false",
              "RemoteSessionClients": "@as []", "RemoteSessionIds": "@ax []",
              "ChatSessionId": "''"}


class Status:
    """The service's properties on a desktop's session bus."""

    def __init__(self, desktop):
        self.desktop = desktop
        desktop.spawn("/usr/bin/python3", "-m", "dbusmock", "--session", NAME, PATH, STATUS)
        end = time.monotonic() + 10
        while self._call("AddProperties", STATUS, self._texts(PROPERTIES)):
            if time.monotonic() > end:
                raise TimeoutError("the status did not appear on the bus")
            time.sleep(0.1)

    def set(self, **properties):
        """Values in the text form of GVariant."""
        if self._call("UpdateProperties", STATUS, self._texts(properties)):
            raise RuntimeError(f"status {properties}")

    @staticmethod
    def _texts(properties):
        return "{" + ", ".join(f"'{key}': <{value}>" for key, value in properties.items()) + "}"

    def _call(self, method, *arguments):
        return self.desktop.spawn("gdbus", "call", "--session", "--dest", NAME, "--object-path",
                                  PATH, "--method", f"org.freedesktop.DBus.Mock.{method}",
                                  *arguments).wait()


class Pipe:
    """The socket on which the service awaits one of its programs."""

    def __init__(self, name):
        self.listener = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
        self.listener.bind("\0" + name)
        self.listener.listen(1)
        self.listener.settimeout(20)
        self.program = None

    @classmethod
    def on_demand(cls, program_dir, file):
        return cls(hashlib.md5(str(program_dir).encode()).hexdigest() + "/" + file)

    def accept(self, hello=False):
        """Waits for the program; returns the user that it names."""
        self.program, _ = self.listener.accept()
        self.program.settimeout(20)
        if not hello:
            return None
        magic, size = struct.unpack("<II", self.program.recv(8, socket.MSG_WAITALL))
        assert magic == HELLO
        user = self.program.recv(size, socket.MSG_WAITALL).decode()
        self.program.sendall(struct.pack("<II", HELLO, 0))
        return user

    def send(self, kind, data=b"", cmd_id=0):
        self.program.sendall(struct.pack("<IIiI", MESSAGE, kind, cmd_id, len(data)))
        if data:
            self.program.sendall(data)  # as the service does, in two pieces

    def recv(self):
        """The program's next message: its type and data. None when it has gone."""
        head = self.program.recv(16, socket.MSG_WAITALL)
        if not head:
            return None
        magic, kind, _, size = struct.unpack("<IIiI", head)
        assert magic == MESSAGE
        return kind, self.program.recv(size, socket.MSG_WAITALL) if size else b""

    def close(self):
        self.listener.close()
        if self.program:
            self.program.close()


def texts(*parts):
    return b"".join(part.encode() + b"\0" for part in parts) + b"\0"


def screenshot(desktop, path, window="root"):
    subprocess.run(["import", "-display", desktop.display, "-window", window, str(path)],
                   check=True)
