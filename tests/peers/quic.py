"""Stand-ins of the relay's QUIC server and of a viewer that comes by QUIC.

Python has no QUIC: the program quic_peer speaks it. The road of one channel:

    quic = QuicRelay(program, pem, port)           relay.body = quic.answer()
    ... the viewer asks for a channel with quicVersion=3, the host registers ...
    link = quic.connect()                          a Link like any other
"""

import json
import os
import select
import subprocess
import threading

from relay import LinkClosed
from viewer import Link

REGISTRATION, ANSWER = 1, 4  # commands of a host


class QuicRelay:
    """`pem` holds a certificate that the host trusts, for "127.0.0.1", and its key."""

    def __init__(self, program, pem, port):
        self.program = program
        # Viewers vanish in mid-work, which isn't what ThreadSanitizer shall tell of.
        self.environment = {**os.environ, "TSAN_OPTIONS": "report_thread_leaks=0"}
        self.port = port
        self.one_at_a_time = threading.Lock()  # a host's command doesn't tell its viewer
        # Unbuffered: select must see each line that is still to be read.
        self.process = subprocess.Popen([program, "--relay-quic", str(port), pem], bufsize=0,
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE)

    def answer(self):
        """What the relay adds to its qms_connect answer."""
        return {"quic": {"ip": "127.0.0.1", "port": self.port}}

    def receive(self, command, timeout=15):
        """A host's next `command`; the hosts of viewers that are gone still send theirs."""
        while select.select([self.process.stdout], [], [], timeout)[0]:
            line = self.process.stdout.readline()
            if not line:
                raise LinkClosed
            if (message := json.loads(line))["cmd"] == command:
                return message
        raise TimeoutError("no command of a host by QUIC")

    def connect(self, turn=False):
        """Brings a viewer to the host that registers, or has done so."""
        self.receive(REGISTRATION)
        viewer = subprocess.Popen(
            [self.program, "--viewer", "0"] + [f"127.0.0.1:{self.port}"] * turn,
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, env=self.environment)
        address = {"family": 2, "ip": "127.0.0.1", "port": int(viewer.stdout.readline())}
        bind = {"peer_key": "p", "turn": {"enable": turn},
                "stun": {"enable": not turn, "address": address},
                "direct": {"enable": False, "address": []}}
        self.process.stdin.write(json.dumps({"cmd": 3, "bind": bind}).encode() + b"\n")
        if self.receive(ANSWER)["result"] != 1:
            raise AssertionError("the host refused the viewer")
        return QuicLink(_Stream(viewer))

    def close(self):
        self.process.stdin.close()
        self.process.wait()


class _Stream:
    def __init__(self, process):
        self.process = process

    def send(self, data):
        try:
            self.process.stdin.write(data)
            self.process.stdin.flush()
        except (OSError, ValueError) as error:
            raise LinkClosed from error

    def recv_exact(self, count, _timeout=None):
        data = self.process.stdout.read(count)
        if len(data) < count:
            raise LinkClosed
        return data

    def close(self):
        self.process.stdin.close()
        self.process.wait()


class QuicLink(Link):
    """Frames from the first byte on. The host learns of it with the first frame sent."""

    def _greet(self):
        pass
