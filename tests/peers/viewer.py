"""Stand-in of a remote viewer, reaching the host through the stand-in relay or by QUIC."""

import functools
import hashlib
import json
import operator
import struct
import threading
import time
from types import SimpleNamespace

from relay import HEARTBEAT, LinkClosed

ZEPAMSG, CONTROL, VIDEO, AUDIO = 0x20, 0x21, 0x22, 0x24
CMD_C2S, CMD_S2C, DATA_C2S, DATA_S2C, FILE, MIC = 0x25, 0x26, 0x27, 0x28, 0x31, 0x32

UNICODE_KEYS, COMMANDS, DATA_CHANNEL, CLIPBOARD = 0x4, 0x10, 0x20, 0x200  # features
SHARING = "F00B7"  # the back end's permission to exchange texts and files

ITEM_CLIPBOARD = 0xFD

PRINT_INFO = 23  # type of a packet on the data channel

READY, HOST_READY, ACKNOWLEDGED = b"QMC:Ready\0", b"QMS:Ready\0", b"QMC:Ackdy\0"


def sha1(data):
    return hashlib.sha1(data).digest()


def item_header(kind, length):
    return struct.pack("<8s3I44x", b"1.0.0.0", kind, 0, length)


def proof(token, key, code=""):
    """What shows that a viewer knows the session's secrets."""
    return sha1(token.encode() + sha1(key.encode()) + (sha1(code.encode()) if code else b""))


class Link:
    """A link in frame mode: bytes are sorted by tag on a thread of their own."""

    def __init__(self, host_link):
        self.link = host_link
        self.relay_link = None  # of a link by QUIC: the other road of the same channel
        self.queues = {}
        self.received = threading.Condition()
        self.closed = False
        self._greet()
        threading.Thread(target=self._receive, daemon=True).start()

    def _greet(self):
        self.link.send(READY)
        while (token := self.link.recv_exact(10)) != HOST_READY:
            if token != HEARTBEAT:
                raise AssertionError(f"unexpected token {token}")
        self.link.send(ACKNOWLEDGED)

    def _receive(self):
        try:
            while True:
                tag, _, size = struct.unpack("<BBH", self.link.recv_exact(4, 1 << 30))
                data = self.link.recv_exact(size, 60)
                with self.received:
                    self.queues.setdefault(tag, bytearray()).extend(data)
                    self.received.notify_all()
        except (LinkClosed, TimeoutError, OSError):
            with self.received:
                self.closed = True
                self.received.notify_all()

    def send(self, tag, data):
        self.link.send(struct.pack("<BBH", tag, 0, len(data)) + data)

    def recv(self, tag, count, timeout=15):
        with self.received:
            queue = self.queues.setdefault(tag, bytearray())
            self.received.wait_for(lambda: len(queue) >= count or self.closed, timeout)
            if len(queue) < count:
                if self.closed:
                    raise LinkClosed
                raise TimeoutError(f"{len(queue)} of {count} bytes on tag {tag:#x}")
            data = bytes(queue[:count])
            del queue[:count]
            return data

    def drop(self, *tags):
        with self.received:
            for tag in tags:
                self.queues.pop(tag, None)

    def wait_closed(self, timeout=15):
        with self.received:
            return self.received.wait_for(lambda: self.closed, timeout)

    def send_message(self, kind, data):
        self.send(ZEPAMSG, struct.pack(">HH", kind, len(data)) + data)

    def recv_message(self, timeout=15):
        kind, size = struct.unpack(">HH", self.recv(ZEPAMSG, 4, timeout))
        return kind, self.recv(ZEPAMSG, size) if size else b""

    def close(self):
        self.link.close()
        if self.relay_link:
            self.relay_link.close()


class Viewer:
    """Opens channels of one host. `token` is the service token, `code` the session password."""

    def __init__(self, relay, token="SECRET1", name="viewer", code=""):
        self.relay = relay
        self.token = token
        self.name = name
        self.code = code

    def request_channel(self, kind="remote", **more):
        """Asks on the command link; returns the key of that link and the relay description."""
        host_link = self.relay.take("command")
        link = Link(host_link)
        text = json.dumps({"type": kind, "uuid": self.name, **more}).encode() + b"\0"
        link.send_message(25, proof(self.token, host_link.key) + text)
        answer, data = link.recv_message(30)
        if answer != 26:
            raise AssertionError(f"message {answer} in place of the channel answer")
        link.close()
        return SimpleNamespace(key=host_link.key, result=data[0],
                               info=json.loads(data[1:].rstrip(b"\0") or b"{}"))

    def reach(self, quic=None):
        """A channel for a remote session and the secret of its admission. `quic`: a QuicRelay,
        to come that way."""
        if not quic:
            channel = self.request_channel()
            return self._granted(channel), Link(self.relay.take("remote"))
        with quic.one_at_a_time:
            channel = self.request_channel(quicVersion=3)
            key, relay_link = self._granted(channel), Link(self.relay.take("remote"))
            link = quic.connect()
        link.relay_link = relay_link  # it stays, and ends the session when it is lost
        return key, link

    @staticmethod
    def _granted(channel):
        if channel.result != 0:
            raise AssertionError(f"channel refused: {channel.result}")
        return channel.key

    def open(self, features=UNICODE_KEYS | COMMANDS, capabilities=None, quic=None, size=None):
        """Opens a remote session. `size`: what the monitor is to be changed to."""
        key, link = self.reach(quic)
        session = Session(link, self, key, features)
        session.admit(capabilities, size)
        return session

    def open_channel(self, kind, message, **details):
        """A channel outside remote sessions: its link, and the host's answer."""
        key = self.request_channel(kind).key
        link = Link(self.relay.take(kind))
        text = json.dumps({"uuid": "v1", **details}).encode() + b"\0"
        link.send_message(message, proof(self.token, key) + text)
        answer, data = link.recv_message(30)
        if answer != message + 1:
            raise AssertionError(f"unexpected answer {answer}")
        return link, data[0], json.loads(data[1:].rstrip(b"\0") or b"{}")


class Session:
    """An admitted remote session: its picture, input and commands."""

    def __init__(self, link, viewer, key, features):
        self.link = link
        self.viewer = viewer
        self.key = key
        self.features = features
        self.session_id = None  # the back end's, once the session has started
        self.reason = None  # why the host ended it
        self.microphone = None  # its state, as the host last told it
        self.clipboard_on = False  # once the host has told the permissions
        self.items = 0  # sent to the host
        self.alive = True

    def admit(self, capabilities=None, size=None):
        kind = 13 if capabilities is None else 18
        head = struct.pack(">20s2H8x2IH", proof(self.viewer.token, self.key, self.viewer.code),
                           *(size or (0, 0)), self.features, 0, 1)
        body = head + bytes([size is None, 0]) + self.viewer.name.encode() + b"\0"
        if capabilities is not None:
            body = body.ljust(80, b"\0") + json.dumps(capabilities).encode() + b"\0"
        self.link.send_message(kind, body)
        while True:
            answer, data = self.link.recv_message(60)
            if answer in (14, 19):
                break
            self.link.send_message(0, b"\0")  # the host's user is being asked
        self.result = data[0]
        self.details = json.loads(data[24:].rstrip(b"\0") or b"{}") if answer == 19 else {}
        self.size = struct.unpack(">2H", data[20:24]) if len(data) >= 24 else (0, 0)
        if self.result == 0 and self.features & COMMANDS:
            threading.Thread(target=self._commands, daemon=True).start()

    def _commands(self):
        """Answers the host's questions and keeps the session alive."""
        last = 0.0
        try:
            while self.alive:
                if time.monotonic() - last > 20:
                    self.command(1)
                    if self.link.relay_link:
                        self.link.relay_link.send(CMD_C2S, struct.pack("<2H60x", 0, 1))
                    last = time.monotonic()
                try:
                    message = self.link.recv(CMD_S2C, 64, 1)
                except TimeoutError:
                    continue
                _, kind, first = struct.unpack("<2HI", message[:8])
                if kind == 6 and first == 0:
                    self.command(6, data=self.viewer.name.encode() + b"\0")
                elif kind == 18:
                    high, low = struct.unpack("<2I", message[12:20])
                    self.session_id = high << 32 | low
                elif kind == 34:
                    self.clipboard_on = True
                elif kind == 27:
                    self.microphone = first
                elif kind == 7:
                    self.reason = first
                    self.alive = False
        except (LinkClosed, OSError):
            self.alive = False

    def command(self, kind, wparam=0, lparam=0, data=b""):
        self.link.send(CMD_C2S, struct.pack("<2H2I52s", 0, kind, wparam, lparam, data))

    def frame(self, timeout=15):
        """Asks for the next picture: one H.264 access unit."""
        self.link.send(VIDEO, struct.pack("<I", 0x12340000))
        size, = struct.unpack("<I", self.link.recv(VIDEO, 4, timeout))
        return self.link.recv(VIDEO, size, timeout)

    def take_item(self, timeout=15):
        """The host's next item on the data channel, whose arrival the viewer confirms: its name
        and content. Content None: it only announces a print item, by its name."""
        name, content = None, b""
        while True:
            packet = bytearray(self.link.recv(DATA_S2C, 1460, timeout))
            if packet[6:8] == b"\xff\xff":
                continue  # about an item of the viewer
            count, index, length = struct.unpack("<IIH", packet[12:22])
            data = bytes(packet[24:length])
            if index == 1:
                name = data.partition(b"\0")[0].decode()
            else:
                content += data
            if index == count:
                break
        if packet[4] == PRINT_INFO:
            return name, None
        packet[4], packet[6:8], packet[20:22] = 128, b"\xff\xff", struct.pack("<H", 24)
        packet[0] = functools.reduce(operator.xor, packet[1:24])
        self.link.send(DATA_C2S, bytes(packet))
        return name, content

    def send_item(self, name, content, meanwhile=lambda: None):
        """An item file for the host. `meanwhile` is done when the host knows of it only."""
        self.items += 1
        item = self.items
        first = name.encode() + struct.pack("<xI16x2s", len(content), b"/")
        pieces = [first] + [content[i:i + 1436] for i in range(0, len(content), 1436)]
        for index, piece in enumerate(pieces, 1):
            packet = bytearray(struct.pack("<4xB3x3IH2x", 2, item, len(pieces), index,
                                           24 + len(piece)) + piece.ljust(1436, b"\0"))
            packet[0] = functools.reduce(operator.xor, packet)
            self.link.send(DATA_C2S, bytes(packet))
            if index == 1:
                meanwhile()

    def copy(self, text):
        """Puts a text into the host's clipboard."""
        data = text.encode() + b"\0"
        self.send_item("ClipboardRecv.dat", item_header(ITEM_CLIPBOARD, 72 + len(data))
                       + struct.pack("<12sIH50xI", b"1.0", 0, 3, len(data)) + data)

    def paste(self, timeout=15):
        """The next text that is copied on the host."""
        while True:
            _, item = self.take_item(timeout)
            if struct.unpack("<I", item[8:12])[0] == ITEM_CLIPBOARD:
                return item[136:-1].decode()

    def input(self, kind, wparam=0, lparam=0):
        self.link.send(CONTROL, struct.pack("<3I", kind, wparam, lparam))

    def move(self, x, y):
        self.input(0x0A, 0, y << 16 | x)

    def click(self, x, y):
        self.input(0x05, 0, y << 16 | x)
        self.input(0x06, 0, y << 16 | x)

    def press(self, virtual_key, scan_code):
        self.input(0x01, virtual_key, scan_code << 16)
        self.input(0x02, virtual_key, scan_code << 16)

    def type(self, text):
        """Types text as Unicode characters."""
        for unit in struct.unpack(f"<{len(text.encode('utf-16-le')) // 2}H",
                                  text.encode("utf-16-le")):
            self.input(0x40, 0, unit)

    def end(self):
        self.command(7)
        self.link.wait_closed()
        self.alive = False
        self.link.close()
