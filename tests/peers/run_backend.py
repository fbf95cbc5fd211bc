"""Runs the stand-in back end for a test that is no Python program.

    run_backend.py DIRECTORY        where the certificates go

The first line of output is {"port": ..., "ca": file}; a line for each request follows:
{"key", "path", "query", "body", "authorization"}. Each line of input replaces something:

    {"answer": "PUT /policy", "value": {...}}           the JSON to answer with
    {"answer": ..., "status": 500, "body": "text"}      any other answer
    {"answer": ..., "fault": "SILENT"}                  or "CUT"
    {"answer": ..., "delay": 0.5}                       the present answer, but seconds later
    {"answer": ...}                                     the usual answer again
    {"certificate": "localhost", "days": 30}            the server starts again with this one

It ends with its input.
"""

import json
import sys
import threading
import time

import backend as peers
from pki import Pki

pki = Pki(sys.argv[1])
backend = None
usual = {}
output_lock = threading.Lock()


def tell(document):
    with output_lock:
        print(json.dumps(document), flush=True)


class Reported(list):
    def append(self, request):
        super().append(request)
        tell({"key": request.key, "path": request.path, "query": request.query,
              "body": request.body.decode(errors="replace"),
              "authorization": request.headers.get("Authorization", "")})


def late(answer, seconds):
    def wait(request):
        time.sleep(seconds)
        return answer(request) if callable(answer) else answer
    return wait


def start(certificate):
    global backend
    old, backend = backend, None
    if old:
        old.close()
    backend = peers.Backend(certificate, port=old.port if old else 0)
    backend.requests = Reported()
    usual.update(backend.answers)
    if old:
        backend.answers = old.answers


start(pki.server())
tell({"port": backend.port, "ca": pki.ca})
for line in sys.stdin:
    order = json.loads(line)
    if "certificate" in order:
        start(pki.server(order["certificate"], order["days"]))
        tell({"key": "restarted"})
        continue
    key = order["answer"]
    if "value" in order:
        backend.answers[key] = order["value"]
    elif "status" in order:
        backend.answers[key] = order["status"], order["body"].encode()
    elif "fault" in order:
        backend.answers[key] = getattr(peers, order["fault"])
    elif "delay" in order:
        backend.answers[key] = late(backend.answers[key], order["delay"])
    elif key in usual:
        backend.answers[key] = usual[key]
    else:
        backend.answers.pop(key, None)
    tell({"key": "answer set"})
