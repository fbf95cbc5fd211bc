"""Stand-in of the cloud back end: answers the service's REST requests over HTTPS.

Each answer can be replaced by the test, faults included:

    backend.answers["PUT /policy"] = {"result": 50000}
    backend.answers["POST /relay"] = lambda request: (500, b"no JSON")
    backend.answers["GET /team"] = SILENT          # accept the request, never answer

A key is the method and the first path element behind the API's base path. Every request is
kept in `requests`; `wait_for` blocks until one has come.
"""

import json
import ssl
import threading
import time
from collections import namedtuple
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qsl, urlsplit

BASE = "/api/varnok/v3"
SILENT = object()
CUT = object()  # close the connection in place of an answer

Request = namedtuple("Request", "key path query headers body time")


class Backend:
    def __init__(self, certificate, relay_port=0, port=0):
        self.relay_port = relay_port
        self.web_socket = False  # whether hosts are told to reach the relay that way
        self.service_token = "SECRET1"
        self.requests = []
        self.changed = threading.Condition()
        self.stopping = threading.Event()
        self.session_ids = iter(range(4711, 1 << 30))
        self.permission = None  # what sessions may do, as a hexadecimal text of bits
        self.relay_keys = {}  # viewer's key -> host's key
        self.answers = {
            "GET /team": {"result": 20200,
                          "data": {"business_team": {"name": "T", "owner": "o", "id": 1}}},
            "PUT /user": {"result": 20200,
                          "data": {"user": {"auth_tokens": {"access_token": "A"}}}},
            "POST /servers": {"result": 20200},
            "PUT /servers": {"result": 20200, "data": {"intervals": {"default_interval": 7200}}},
            "PUT /policy": {"result": 20200,
                            "data": {"policy": {kind: {"setting": "5"} for kind in (
                                "remote_session", "file_session", "chat_session")}}},
            "POST /service": lambda _: {
                "result": 20200, "data": {"service_token": {"token": self.service_token}}},
            "POST /relay": self.relay_answer,
            "POST /session": self.session_answer,
        }
        backend = self

        class Handler(BaseHTTPRequestHandler):
            protocol_version = "HTTP/1.1"
            timeout = 60
            disable_nagle_algorithm = True  # head and body are written one by one

            def handle_one_request(self):
                try:
                    super().handle_one_request()
                except OSError:
                    self.close_connection = True

            def do(self):
                backend.handle(self)

            do_GET = do_HEAD = do_POST = do_PUT = do_DELETE = do

            def log_message(self, *_):
                pass

        self.server = ThreadingHTTPServer(("127.0.0.1", port), Handler)
        self.server.daemon_threads = True
        self.server.handle_error = lambda *_: None  # a client may leave at any time
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate)
        # The handshake runs on the connection's own thread, so a silent client blocks no other.
        self.server.socket = context.wrap_socket(self.server.socket, server_side=True,
                                                 do_handshake_on_connect=False)
        self.port = self.server.server_address[1]
        threading.Thread(target=self.server.serve_forever, daemon=True).start()

    def close(self):
        self.stopping.set()
        self.server.shutdown()
        self.server.server_close()

    def handle(self, handler):
        url = urlsplit(handler.path)
        path = url.path.removeprefix(BASE)
        body = handler.rfile.read(int(handler.headers.get("Content-Length") or 0))
        key = f"{handler.command} /{path.strip('/').split('/')[0]}"
        query = dict(parse_qsl(url.query, keep_blank_values=True))
        request = Request(key, path, query, handler.headers, body, time.monotonic())
        # Chosen first: whoever sees the request may replace the next answer.
        answer = self.answers.get(key, {"result": 40400})
        with self.changed:
            self.requests.append(request)
            self.changed.notify_all()

        if callable(answer):
            answer = answer(request)
        if answer is SILENT:
            self.stopping.wait()
        if answer in (SILENT, CUT):
            handler.close_connection = True
            return
        status, content = answer if isinstance(answer, tuple) else (200, answer)
        if not isinstance(content, bytes):
            content = json.dumps(content).encode()
        self.respond(handler, status, content)

    @staticmethod
    def respond(handler, status, content):
        handler.send_response(status)
        handler.send_header("Content-Type", "application/json")
        handler.send_header("Content-Length", str(len(content)))
        handler.end_headers()
        if handler.command != "HEAD":
            handler.wfile.write(content)

    def relay_answer(self, request):
        """One pair of keys for each look-up; the stand-in relay joins the two sides by them."""
        number = len(self.relay_keys) + 1
        host_key, viewer_key = f"HOST{number}", f"VIEWER{number}"
        self.relay_keys[viewer_key] = host_key
        info = {"category": request.query.get("category", ""), "fqdn": "localhost",
                "port": self.relay_port, "relay_key_qms": host_key, "relay_key_qmc": viewer_key}
        if self.web_socket:
            info["enforce_qms_relay_url"] = f"wss://localhost:{self.relay_port}"
        return {"result": 20200, "data": {"relay_info": info}}

    def session_answer(self, request):
        number = int(request.query.get("session_id") or 0) or next(self.session_ids)
        commands = {"aggregate_permission": self.permission} if self.permission else {}
        return {"result": 20200, "data": {"session": {"id": number, "interval": 300}},
                "commands": commands}

    def count(self, key):
        with self.changed:
            return sum(request.key == key for request in self.requests)

    def wait_for(self, key, count=1, timeout=30, matching=lambda request: True):
        """The count-th request of that kind."""
        def found():
            hits = [r for r in self.requests if r.key == key and matching(r)]
            return hits[count - 1] if len(hits) >= count else None
        with self.changed:
            if not self.changed.wait_for(found, timeout):
                raise TimeoutError(f"no {key} x{count}; came: {[r.key for r in self.requests]}")
            return found()
