"""Stand-in of the cloud relay.

Hosts connect over TLS, or over a WebSocket on the same port. Each link that finished its
qms_connect request waits under its key until the test takes it, playing the viewer's side
through the relay (see viewer.py). The real relay writes each item as a TLS record of its own,
so `send` is one write.
"""

import base64
import hashlib
import json
import select
import socket
import ssl
import struct
import threading
import time


HEARTBEAT = b"HeartBeat\0"


class LinkClosed(Exception):
    pass


class TlsStream:
    """A TLS socket that one thread reads while others write."""

    def __init__(self, sock):
        self.sock = sock
        self.sock.setblocking(False)
        self.lock = threading.Lock()  # OpenSSL allows one call at a time on a session
        self.open = True

    def send(self, data):
        view = memoryview(data)
        while view:
            with self.lock:
                try:
                    if not self.open:
                        raise LinkClosed
                    view = view[self.sock.send(view):]
                    continue
                except (ssl.SSLWantWriteError, ssl.SSLWantReadError):
                    pass
                except OSError as error:
                    raise LinkClosed from error
            select.select([], [self.sock], [], 0.2)

    def recv(self, timeout=15.0):
        """What has come, at least one byte."""
        deadline = time.monotonic() + timeout
        while True:
            with self.lock:
                try:
                    if not self.open:
                        raise LinkClosed
                    data = self.sock.recv(65536)
                    if not data:
                        raise LinkClosed
                    return data
                except (ssl.SSLWantWriteError, ssl.SSLWantReadError):
                    pass
                except OSError as error:
                    raise LinkClosed from error
            left = deadline - time.monotonic()
            if left <= 0:
                raise TimeoutError
            select.select([self.sock], [], [], min(left, 0.2))

    def close(self):
        with self.lock:
            if self.open:
                self.open = False
                self.sock.close()


class WebSocketStream:
    """Server side of a WebSocket over a TlsStream; every send is one binary message."""

    def __init__(self, stream, rest):
        self.stream = stream
        self.buffer = rest

    def send(self, data, opcode=2):
        size = len(data)
        head = (bytes([size]) if size < 126 else
                b"\x7e" + struct.pack(">H", size) if size < 65536 else
                b"\x7f" + struct.pack(">Q", size))
        self.stream.send(bytes([0x80 | opcode]) + head + data)

    def _take(self, count, timeout):
        while len(self.buffer) < count:
            self.buffer += self.stream.recv(timeout)
        taken, self.buffer = self.buffer[:count], self.buffer[count:]
        return taken

    def recv(self, timeout=15.0):
        while True:
            first, second = self._take(2, timeout)
            size = second & 127
            if size == 126:
                size, = struct.unpack(">H", self._take(2, 15))
            elif size == 127:
                size, = struct.unpack(">Q", self._take(8, 15))
            mask = self._take(4, 15)
            data = self._take(size, 15)
            whole = int.from_bytes(data, "little")
            pad = int.from_bytes((mask * (size // 4 + 1))[:size], "little")
            data = (whole ^ pad).to_bytes(size, "little")
            opcode = first & 15
            if opcode == 8:
                raise LinkClosed
            if opcode == 9:
                self.send(data, 10)
            elif opcode in (0, 1, 2) and data:
                return data

    def close(self):
        self.stream.close()


class HostLink:
    """A host's connection after its qms_connect request."""

    def __init__(self, stream, key, fields):
        self.stream = stream
        self.key = key
        self.fields = fields  # header fields of the request
        self.buffer = b""

    def send(self, data):
        self.stream.send(data)

    def recv_exact(self, count, timeout=15.0):
        deadline = time.monotonic() + timeout
        while len(self.buffer) < count:
            self.buffer += self.stream.recv(max(0.0, deadline - time.monotonic()))
        taken, self.buffer = self.buffer[:count], self.buffer[count:]
        return taken

    def close(self):
        self.stream.close()


class Relay:
    """`body` is the JSON of the qms_connect answer (QUIC server, zones); `status` its status."""

    def __init__(self, certificate, port=0):
        self.body = {}
        self.status = 200
        self.silent = False  # accept hosts and never answer them
        self.links = []
        self.connections = 0  # so far, whatever became of them
        self.changed = threading.Condition()
        self.certificate = certificate
        self.listener = socket.create_server(("127.0.0.1", port), backlog=64)
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self._accept, daemon=True).start()

    def close(self):
        self.listener.shutdown(socket.SHUT_RDWR)
        self.listener.close()
        with self.changed:
            for link in self.links:
                link.close()

    def take(self, category="command", key=None, timeout=90):
        """The newest waiting link of a category, or of a host key. After a failure a host may let
        a minute pass."""
        def found():
            for link in reversed(self.links):
                if link.fields.get("RCT") == category and key in (None, link.key):
                    return link
            return None
        with self.changed:
            if not self.changed.wait_for(found, timeout):
                raise TimeoutError(f"no host link '{category}' {key or ''}")
            link = found()
            self.links.remove(link)
            return link

    def wait_for(self, category="command", timeout=90):
        """Until such a link waits, and leaves it there."""
        link = self.take(category, timeout=timeout)
        with self.changed:
            self.links.append(link)

    def _accept(self):
        while True:
            try:
                sock, _ = self.listener.accept()
            except OSError:
                return
            self.connections += 1
            sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            threading.Thread(target=self._serve, args=(sock,), daemon=True).start()

    def _serve(self, sock):
        try:
            sock.settimeout(15)
            context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            context.load_cert_chain(self.certificate)
            stream = tls = TlsStream(context.wrap_socket(sock, server_side=True))
            request, rest = self._read_request(stream)
            if "sec-websocket-key" in (name.lower() for name in request[1]):
                stream = self._upgrade(stream, request[1], rest)
                request, _ = self._read_request(stream)
            if self.silent:
                return
            target, fields = request
            content = json.dumps(self.body).encode() if self.body else b""
            stream.send(b"HTTP/1.1 %d X\r\nContent-Length: %d\r\n\r\n"
                        % (self.status, len(content)) + content)
            if self.status != 200:
                return
            link = HostLink(stream, target.partition("qms_key=")[2], fields)
            with self.changed:
                self.links.append(link)
                self.changed.notify_all()
            self._keep(link, tls.sock)
        except (OSError, LinkClosed, TimeoutError):
            sock.close()

    def _keep(self, link, sock):
        """Answers the heartbeats of a link until the test takes it or the host leaves."""
        while True:
            try:
                waiting, _, _ = select.select([sock], [], [], 0.5)
            except (OSError, ValueError):  # the test has closed it
                return
            with self.changed:
                if link not in self.links:
                    return
                if not waiting:
                    continue
                try:
                    if link.recv_exact(len(HEARTBEAT), 1) == HEARTBEAT:
                        link.send(HEARTBEAT)
                except (LinkClosed, TimeoutError):
                    self.links.remove(link)
                    link.close()
                    return

    @staticmethod
    def _read_request(stream):
        data = b""
        while b"\r\n\r\n" not in data:
            data += stream.recv()
        head, _, rest = data.partition(b"\r\n\r\n")
        lines = head.decode().split("\r\n")
        return (lines[0].split(" ")[1], dict(line.split(": ", 1) for line in lines[1:])), rest

    @staticmethod
    def _upgrade(stream, fields, rest):
        fields = {name.lower(): value for name, value in fields.items()}
        accept = base64.b64encode(hashlib.sha1(
            fields["sec-websocket-key"].encode() + b"258EAFA5-E914-47DA-95CA-C5AB0DC85B11").digest())
        answer = (b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                  b"Connection: Upgrade\r\nSec-WebSocket-Accept: " + accept + b"\r\n")
        if "sec-websocket-protocol" in fields:
            answer += b"Sec-WebSocket-Protocol: " + fields["sec-websocket-protocol"].encode() + b"\r\n"
        stream.send(answer + b"\r\n")
        return WebSocketStream(stream, rest)
