"""A viewer that shares files: it has some of its own, and sends those that the host asks for."""

import json
import threading
import time

from files import FileChannel
from viewer import CLIPBOARD, COMMANDS, DATA_CHANNEL, UNICODE_KEYS, item_header

FEATURES = UNICODE_KEYS | COMMANDS | DATA_CHANNEL | CLIPBOARD
CAPABILITIES = {"ackWithJson": True, "dispName": "V", "file64": True, "fileCP": True,
                "fileDrag": True}


class SharingViewer:
    """Takes over the items of a session that was opened with the FEATURES and CAPABILITIES."""

    def __init__(self, relay, session):
        self.session = session
        self.channel = FileChannel(relay, self.session.link, self.session.details["sessionKey"])
        self.files = {}  # own path: content
        self.requests = []  # of the host
        self.errors = []
        threading.Thread(target=self._serve, daemon=True).start()

    def _serve(self):
        try:
            while True:
                name, item = self.session.take_item(3600)
                if not name.startswith(("REQ.DAT", "RES.DAT")):
                    continue
                request = json.loads(item[item.index(b"{"):])
                self.requests.append(request)
                if request["request"] in ("fileCP", "fileDrag"):
                    self._upload(self.files[request["qmcPath"]], request)
        except Exception as error:  # the link ends some time
            self.errors.append(error)

    def _upload(self, content, request):
        file_id = request["fileID"]
        answers = [self.channel.begin_upload(request["qmsPath"], content, file_id,
                                             type=request["request"])]
        for number in range((len(content) + 204799) // 204800):
            if not self.channel.send_block(content, number, file_id):
                answers.append({"error": f"block {number}"})
        answers.append(self.channel.end_upload(file_id))
        self.errors += [answer for answer in answers if "error" in answer]

    def wait_for(self, name, seconds=10):
        """The host's first request of that name."""
        end = time.monotonic() + seconds
        while time.monotonic() < end:
            if request := self.find(name):
                return request
            time.sleep(0.02)
        raise TimeoutError(f"no {name}: {self.requests}")

    def find(self, name):
        return next((r for r in self.requests if r["request"] == name), None)

    def request(self, name, meanwhile=lambda: None, **members):
        text = json.dumps({"request": name, **members}).encode()
        self.session.send_item("REQ.DAT", item_header(0x101, len(text) + 64) + text, meanwhile)

    def describe(self, files, key):
        """These files, as requests list them; a folder has no content."""
        self.files.update({"C:\\" + name: content for name, content in files.items()})
        return [{key: "C:\\" + name, "fileName": name, "isFolder": str(int(content is None)),
                 "fileSize": str(len(content or b""))} for name, content in files.items()]

    def copy(self, files, meanwhile=lambda: None):
        self.request("updateClipboard", meanwhile, files=self.describe(files, "copyPath"))
