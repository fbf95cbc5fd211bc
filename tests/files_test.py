"""Files and chats of viewers, with a remote session and without one.

Usage: files_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import os
import pathlib
import shutil
import struct
import subprocess
import sys
import time
import unittest

from machine import Desktop, enter_namespaces, hanging_disk, log_in, wait_for
from scene import Scene

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from files import (  # noqa: E402
    DELETE, DONE, FILE_OPERATION, NEW_FOLDER, NOT_AVAILABLE, QUERY_FOLDER, QUERY_ROOT, FileChannel,
    browse, folder, operation, read_listing, receive, recv_line, send_line)
from viewer import CMD_S2C, COMMANDS, DATA_CHANNEL, Viewer  # noqa: E402

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])
ODD_NAMES = ["a b #%+'\"\n?.txt", "日本語", "n" * 255]
ALL_RIGHTS = "F00B7"
FILE_SESSION = "13"  # the category in session reports


class FilesTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.scene = cls.enterClassContext(Scene(PROGRAM_DIR, BUILD_DIR))
        cls.host, cls.cloud, cls.desktop = cls.scene.host, cls.scene.cloud, cls.scene.desktop
        usual = cls.cloud.backend.answers["POST /session"]
        cls.cloud.backend.answers["POST /session"] = lambda request: {
            **usual(request), "commands": {"aggregate_permission": ALL_RIGHTS}}

    @classmethod
    def tearDownClass(cls):
        shutil.copytree(cls.host.dir / "log", BUILD_DIR / f"Testing/{cls.__name__}",
                        dirs_exist_ok=True)

    def open_channel(self, kind, message, **details):
        """A channel outside remote sessions, and the host's answer."""
        link, result, info = Viewer(self.cloud.relay).open_channel(
            kind, message, displayName="Ann", **details)
        self.addCleanup(link.close)
        return link, result, info

    def exchange(self, channel, home):
        """Files in both directions, of all sizes and names."""
        for name in ODD_NAMES:
            content = os.urandom(1000)
            path = home / name
            self.assertIsNone(channel.upload(str(path), content))
            self.assertEqual(path.read_bytes(), content)
            self.assertEqual(path.stat().st_uid, self.desktop.user.pw_uid)
            self.assertEqual(channel.download(str(path)), content)
        for size in (0, 1, 204800, 5000001):
            content = os.urandom(size // 2) + bytes(size - size // 2)
            path = str(home / "sized")
            self.assertIsNone(channel.upload(path, content))
            self.assertEqual(channel.download(path), content)
            self.assertEqual(channel.download(path, compressedOption=1), content)
        self.assertEqual(channel.download("/etc/shadow"), "Permission denied")
        self.assertIn("Permission denied", channel.upload("/etc/new", b"x"))
        for number in range(100):  # what the service has open
            self.assertIsInstance(channel.download(f"/proc/self/fd/{number}"), str)

    def test_files_beside_a_remote_session(self):
        session = Viewer(self.cloud.relay).open(
            COMMANDS | DATA_CHANNEL, {"ackWithJson": True, "dispName": "V", "file64": True})
        self.addCleanup(session.link.close)
        self.assertTrue(wait_for(lambda: session.session_id))
        key = session.details["sessionKey"]
        channel = FileChannel(self.cloud.relay, session.link, key)
        self.assertTrue(wait_for(lambda: "error" not in channel.begin_upload(
            str(self.desktop.home / "first"), b"")))  # once the permission is here
        self.exchange(channel, self.desktop.home)

        # The channel breaks; a new one brings what is missing.
        target = self.desktop.home / "resumed"
        target.write_bytes(b"old")
        content = os.urandom(204800 * 3)
        channel.begin_upload(str(target), content)
        for number in (0, 2):
            self.assertTrue(channel.send_block(content, number))
        channel.close()
        self.assertEqual(target.read_bytes(), b"old")
        channel = FileChannel(self.cloud.relay, session.link, key)
        self.assertTrue(channel.send_block(content, 1))
        self.assertNotIn("error", channel.end_upload())
        self.assertEqual(target.read_bytes(), content)

        # The viewer vanishes, and leaves nothing: a file that was begun has no name yet.
        def has_begun_file():
            files = subprocess.run(["ls", "-l", f"/proc/{self.host.service.pid}/fd"],
                                   capture_output=True, text=True).stdout
            return f" {target.parent}/#" in files

        before = sorted(os.listdir(self.desktop.home))
        channel.begin_upload(str(target), content)
        channel.send_block(content, 0)
        self.assertTrue(has_begun_file())
        self.assertEqual(sorted(os.listdir(self.desktop.home)), before)
        session.link.close()
        self.assertTrue(wait_for(lambda: not has_begun_file()))
        self.assertEqual(target.read_bytes(), content)

    def test_browsing_beside_a_remote_session(self):
        home = os.fsencode(self.desktop.home) + b"/browsed"
        os.mkdir(home)
        names = [name.encode() for name in ODD_NAMES] + [b"\xff\xfe"]
        for name in names + [b"root's"]:
            with open(home + b"/" + name, "wb") as file:
                os.fchmod(file.fileno(), 0o600)
        os.mkfifo(home + b"/fifo")
        subprocess.run(["chown", "-R", "ann", home], check=True)
        os.chown(home + b"/root's", 0, 0)

        session = Viewer(self.cloud.relay).open(COMMANDS | DATA_CHANNEL)
        self.addCleanup(session.link.close)
        packets = receive(session.link)

        def ask(kind, arguments, wanted=None):
            return browse(packets, session.link, kind, arguments, wanted)

        self.assertTrue(wait_for(  # once the permission is here
            lambda: ask(QUERY_ROOT, b"", "ROOT")[0] == DONE))
        result, items = ask(QUERY_FOLDER, folder(home), "INFO")
        self.assertEqual(result, DONE)
        self.assertEqual(read_listing(items).keys(), set(names))
        self.assertTrue(any(name.startswith("ICN.DAT") for name in items), items.keys())
        self.assertNotEqual(ask(QUERY_FOLDER, folder(b"/root"), "INFO")[0], DONE)

        ask(QUERY_FOLDER, folder(home), "INFO")
        numbers = read_listing(items)
        self.assertEqual(ask(FILE_OPERATION, operation(NEW_FOLDER, b"new\0")), (DONE, {}))
        self.assertEqual(os.stat(home + b"/new").st_uid, self.desktop.user.pw_uid)
        for name in names:
            number = struct.pack("<H", numbers[name])
            self.assertEqual(ask(FILE_OPERATION, operation(DELETE, number, count=1))[0], DONE)
        self.assertEqual(set(os.listdir(home)), {b"new", b"fifo", b"root's"})

        # A dead disk or server of the user's stands between his files.
        self.enterContext(hanging_disk(home + b"/new"))
        self.assertEqual(ask(QUERY_ROOT, b"", "ROOT")[0], DONE)
        self.assertEqual(ask(QUERY_FOLDER, folder(home), "INFO")[0], DONE)

        # Nobody's files are shown at the login screen.
        self.addCleanup(self.desktop.activate)
        log_in("door", 65534, session_class="greeter")
        self.assertTrue(wait_for(lambda: ask(QUERY_ROOT, b"", "ROOT")[0] == NOT_AVAILABLE))
        self.desktop.activate()
        self.assertTrue(wait_for(lambda: ask(QUERY_ROOT, b"", "ROOT")[0] == DONE))

    def test_a_file_session(self):
        account = {"osAcct": "ann", "featureOp": "80010"}
        _, result, _ = self.open_channel("file", 29, **account, osPwd="wrong")
        self.assertNotEqual(result, 0)
        link, result, details = self.open_channel("file", 29, **account, osPwd=Desktop.PASSWORD)
        self.assertEqual(result, 0)
        self.assertEqual(link.recv(CMD_S2C, 64)[2], 18)

        (self.desktop.home / "folder").mkdir(exist_ok=True)
        packets = receive(link)
        result, items = browse(packets, link, QUERY_ROOT, b"", "ROOT")
        self.assertEqual(result, DONE)
        (self.desktop.home / "seen").write_text("x")
        result, items = browse(packets, link, QUERY_FOLDER, folder(str(self.desktop.home)),
                               "INFO")
        self.assertEqual(result, DONE)
        self.assertTrue(any(b"seen" in content for content in items.values()), items)

        with self.assertRaises(AssertionError):
            FileChannel(self.cloud.relay, link, "guess", int(details["fileSessionID"]))
        channel = FileChannel(self.cloud.relay, link, details["sessionKey"],
                              int(details["fileSessionID"]))
        self.exchange(channel, self.desktop.home)
        link.close()
        self.assertTrue(channel.link.wait_closed())
        self.assertNotIn(Desktop.PASSWORD, self.host.log() + self.host.log("qms"))

    def test_the_service_ends_during_a_file_session(self):
        backend = self.cloud.backend
        usual = backend.answers["POST /session"]
        self.addCleanup(self.scene.start)
        self.addCleanup(backend.answers.update, {"POST /session": usual})
        _, result, _ = self.open_channel("file", 29, osAcct="ann", osPwd=Desktop.PASSWORD)
        self.assertEqual(result, 0)
        answered = []

        def slow(request):
            time.sleep(2)
            answered.append((request.query["category"], request.query["progress"]))
            return usual(request)

        backend.answers["POST /session"] = slow
        self.host.stop()
        self.assertIn((FILE_SESSION, "2"), answered)  # the back end knows that it is over

    def test_a_chat(self):
        window = self.desktop.spawn("/usr/bin/python3", "-", stdin=open(
            pathlib.Path(__file__).parent / "peers/chat_window.py"), stdout=-1)
        self.assertTrue(wait_for(lambda: "QMChat.sock" in pathlib.Path(
            "/proc/net/unix").read_text()))
        link, result, _ = self.open_channel("chat", 27)
        self.assertEqual(result, 0)
        self.assertEqual(link.recv(CMD_S2C, 64)[2], 18)
        send_line(link, "hello")
        self.assertEqual(window.stdout.readline(), b"Ann \n")  # announces the chat
        self.assertEqual(window.stdout.readline(), b"Ann hello\n")
        self.assertEqual(recv_line(link), "HELLO")
        window.kill()
        window.wait()
        send_line(link, "anybody there?")
        self.assertEqual(link.recv(CMD_S2C, 64)[2:5], b"\x07\0\x05")  # nobody to show it to
        self.assertTrue(link.wait_closed())


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2, warnings="ignore")
