"""The cloud and a proxy before it, for the tests of C++ folders: test_server.py DIRECTORY

Answers over HTTPS (for *.quillmere.test) what DIRECTORY/answers.json says, a map from "GET /path"
to {"status", "body" or "file", "silent", "endless"}; "@last" in a body is the path's last
element. Every request becomes a line of DIRECTORY/requests. The proxy wants the account User:Password, as
"proxy" in answers.json says: "basic", "ntlm" or neither; "chunked" is how it then refuses.

Writes both ports to DIRECTORY/ports and ends when its standard input is closed.
"""

import base64
import json
import os
import socket
import sys
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "../../../tests/peers"))
from backend import Backend  # noqa: E402
from pki import Pki  # noqa: E402

directory = sys.argv[1]
lock = threading.Lock()


def settings():
    with open(directory + "/answers.json") as file:
        return json.load(file)


def record(entry):
    with lock, open(directory + "/requests", "a") as file:
        file.write(json.dumps(entry) + "\n")


class Cloud(Backend):
    def handle(self, handler):
        path, _, query = handler.path.partition("?")
        body = handler.rfile.read(int(handler.headers.get("Content-Length") or 0))
        record({"method": handler.command, "path": path, "query": query,
                "body": body.decode("latin1"), "headers": list(handler.headers.items())})
        answer = settings().get(f"{handler.command} {path}") or settings().get("*", {"status": 404})
        if answer.get("silent"):
            self.stopping.wait(60)
        if answer.get("endless"):
            handler.send_response(200)
            handler.end_headers()
            while True:
                handler.wfile.write(bytes(65536))
        content = answer.get("body", "").replace("@last", path.split("/")[-1]).encode()
        if "file" in answer:
            with open(answer["file"], "rb") as file:
                content = file.read()
        self.respond(handler, answer.get("status", 200), content)


# The example of the protocol's description: server challenge, and the two responses to it.
CHALLENGE = bytes.fromhex("0123456789abcdef")
LM_RESPONSE = bytes.fromhex("98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13")
NT_RESPONSE = bytes.fromhex("67c43011f30298a2ad35ece64f16331c44bdbed927841f94")


class Proxy(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def refuse(self, *methods):
        self.send_response(407)
        for method in methods:
            self.send_header("Proxy-Authenticate", method)
        if settings().get("chunked"):
            self.send_header("Transfer-Encoding", "chunked")
            content = b"3;note=1\r\nden\r\nA\r\nied, sorry\r\n0\r\nX-Trailer: 1\r\n\r\n"
        else:
            content = b"denied"
            self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        self.wfile.write(content)

    def admitted(self):
        scheme, _, proof = self.headers.get("Proxy-Authorization", "").partition(" ")
        record({"method": "CONNECT", "path": self.path, "proxy": scheme})
        wanted = settings().get("proxy")
        if wanted == "basic":
            if scheme == "Basic" and base64.b64decode(proof) == b"User:Password":
                return True
            self.refuse('Basic realm="test"')
        elif wanted == "ntlm":
            message = base64.b64decode(proof) if scheme == "NTLM" else b""
            if message[8:9] == b"\3":
                # curl answers in a newer form of the protocol than the service itself.
                if message.endswith(LM_RESPONSE + NT_RESPONSE) or b"U\0s\0e\0r\0" in message:
                    return True
                self.refuse("NTLM")
            elif message[8:9] == b"\1":
                challenge = b"NTLMSSP\0\2\0\0\0" + bytes(8) + b"\1\2\0\0" + CHALLENGE + bytes(16)
                self.refuse("NTLM " + base64.b64encode(challenge).decode())
            else:
                self.refuse("Negotiate", "NTLM")
        else:
            return True
        return False

    def do_CONNECT(self):
        if not self.admitted():
            return
        self.close_connection = True
        if self.path == "banner.test:7":  # speaks first, right behind the answer
            self.wfile.write(b"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\ntunnel")
            return
        upstream = socket.create_connection(("127.0.0.1", cloud.port))
        self.wfile.write(b"HTTP/1.1 200 Connection established\r\n\r\n")
        back = threading.Thread(target=copy, args=(upstream, self.connection), daemon=True)
        back.start()
        copy(self.connection, upstream)
        back.join()

    def log_message(self, *_):
        pass


def copy(source, sink):
    try:
        while data := source.recv(65536):
            sink.sendall(data)
        sink.shutdown(socket.SHUT_WR)
    except OSError:
        pass


cloud = Cloud(Pki(directory).server("*.quillmere.test"))
proxy = ThreadingHTTPServer(("127.0.0.1", 0), Proxy)
proxy.daemon_threads = True
proxy.handle_error = lambda *_: None
threading.Thread(target=proxy.serve_forever, daemon=True).start()
with open(directory + "/ports.new", "w") as file:
    print(cloud.port, proxy.server_port, file=file)
os.rename(directory + "/ports.new", directory + "/ports")
sys.stdin.read()
