"""The files of a host, as a viewer reaches them: a browser on the session's own link, and channels
on which files travel."""

import functools
import hashlib
import itertools
import json
import operator
import os
import struct
import zlib

from viewer import DATA_C2S, DATA_S2C, FILE, Link

QUERY_ROOT, QUERY_FOLDER, FILE_OPERATION = 17, 18, 20
DELETE, NEW_FOLDER = 1, 5
DONE, NOT_AVAILABLE = 0xFFFF, 0xFFFE
ITEM_CHAT = 0xFA

stamps = itertools.count(1)  # of the viewer's packets


def send_record(link, request, data=b""):
    text = request if isinstance(request, bytes) else json.dumps(request).encode()
    record = struct.pack("<II", len(text), len(data)) + text + data
    for at in range(0, len(record), 65535):
        link.send(FILE, record[at:at + 65535])


def recv_record(link, timeout=15):
    text, data = struct.unpack("<II", link.recv(FILE, 8, timeout))
    text = link.recv(FILE, text, timeout).rstrip(b"\0")
    return json.loads(text.decode(errors="surrogateescape")), link.recv(FILE, data, timeout)


def checksum(packet):
    packet[0] = functools.reduce(operator.xor, packet[1:struct.unpack("<H", packet[20:22])[0]])
    return bytes(packet)


def make_packet(kind, stamp, count, index, data):
    return checksum(bytearray(struct.pack("<4xB3x3IH2x", kind, stamp, count, index, 24 + len(data))
                              + data.ljust(1436, b"\0")))


def receive(link):
    """What comes on the data channel: the name and content of each item, whose arrival the viewer
    confirms, and of each other packet its type and sub-code."""
    items = {}
    while True:
        packet = bytearray(link.recv(DATA_S2C, 1460))
        code, item, count, index, length = struct.unpack("<6xH3IH", packet[:22])
        if packet[4] > 128 or code >= 0xFFFC:
            yield packet[4], code
            continue
        pieces = items.setdefault(item, {})
        pieces[index] = bytes(packet[24:length])
        if len(pieces) == count:
            yield (pieces[1].partition(b"\0")[0].decode(),
                   b"".join(pieces[i] for i in range(2, count + 1)))
            packet[4], packet[6:8], packet[20:22] = 128, b"\xff\xff", struct.pack("<H", 24)
            link.send(DATA_C2S, checksum(packet))


def browse(packets, link, kind, arguments, wanted):
    """Asks the file browser: its result, and the items up to the one whose name begins so, if any.
    They may overtake each other."""
    link.send(DATA_C2S, make_packet(kind, next(stamps), 1, 1, arguments))
    result, items = None, {}
    for name, content in packets:
        if name == kind + 128:
            result = content
        elif isinstance(name, str):
            items[name] = content
        if result is not None and (
                result != DONE or not wanted or any(n.startswith(wanted) for n in items)):
            return result, items


def send_line(link, text):
    """A line of a chat."""
    item = struct.pack("<8s3I44x", b"1.0.0.0", ITEM_CHAT, 0, 65 + len(text)) + text.encode() + b"\0"
    stamp = next(stamps)
    link.send(DATA_C2S, make_packet(2, stamp, 2, 1, struct.pack("<5sI16x2s", b"chat", len(item), b"/")))
    link.send(DATA_C2S, make_packet(2, stamp, 2, 2, item))


def recv_line(link):
    for name, content in receive(link):
        if isinstance(name, str) and content[8] == ITEM_CHAT:
            return content[64:-1].decode()


def folder(path):
    """Arguments of QUERY_FOLDER."""
    return b"\x02".ljust(12, b"\0") + os.fsencode(path) + b"\0"


def operation(command, rest, count=0):
    """Arguments of FILE_OPERATION."""
    return struct.pack("<3H10x", command, 0, count) + rest


def read_listing(items):
    """The number of each file in the listing of a folder."""
    listing, = (content for name, content in items.items() if name.startswith("INFO.DAT"))
    at = listing.index(b"\0", 70) + 1
    numbers = {}
    while at < len(listing):
        end = listing.index(b"\0", at + 28)
        numbers[listing[at + 28:end]], = struct.unpack_from("<H", listing, at)
        at = end + 1
    return numbers


class FileChannel:
    """Opened beside the session on `link`, whose key admits it."""

    def __init__(self, relay, link, key, session_id=0):
        send_record(link, {"request": "newSession", "type": "fileop"})
        relay_info = recv_record(link)[0]["relay_info"]
        self.link = Link(relay.take(relay_info["type"]))
        self.link.send_message(33, bytes(20) + json.dumps(
            {"fileSessionID": session_id, "sessionKey": key}).encode() + b"\0")
        kind, answer = self.link.recv_message()
        if (kind, answer[0]) != (34, 0):
            raise AssertionError(f"channel refused: {kind} {answer}")

    def ask(self, request, data=b"", **members):
        send_record(self.link, {"request": request, **members}, data)
        return recv_record(self.link)

    def begin_upload(self, path, content, file_id="u", block=204800, **more):
        return self.ask("uploadFile", fileID=file_id, fileName=path.rpartition("/")[2],
                        fullPath=path, fileSize=str(len(content)), blockSize=str(block), **more)[0]

    def send_block(self, content, number, file_id="u", block=204800, compress=False):
        data = content[number * block:(number + 1) * block]
        more = {"compressedType": 1} if compress else {}
        answer, _ = self.ask("uploadBlock", zlib.compress(data) if compress else data,
                             fileID=file_id, blockID=str(number), **more)
        return answer.get("md5") == hashlib.md5(data).hexdigest()

    def end_upload(self, file_id="u"):
        return self.ask("closeFile", fileID=file_id)[0]

    def upload(self, path, content, **more):
        """The error, if there is one."""
        answer = self.begin_upload(path, content, **more)
        for number in range((len(content) + 204799) // 204800):
            if "error" not in answer and not self.send_block(content, number):
                return f"block {number}"
        return answer.get("error") or self.end_upload().get("error")

    def download(self, path, **more):
        """The content, or the text of an error."""
        answer, _ = self.ask("downloadFile", fileID="d", fileName="x", fullPath=path, **more)
        content = b""
        for block in answer.get("blocks", []):
            part, data = self.ask("downloadBlock", fileID="d", blockID=block["id"])
            if part.get("compressedType") == "1":
                data = zlib.decompress(data)
            if part["md5"] != hashlib.md5(data).hexdigest():
                return f"block {block['id']}"
            content += data
        return answer.get("error") or (self.ask("closeFile", fileID="d") and content)

    def close(self):
        self.link.close()
