"""The desktop programs' windows, used with mouse and keyboard on a real desktop.

Usage: windows_test.py PROGRAM_DIR [unittest arguments]
"""

import pathlib
import shutil
import subprocess
import sys
import tempfile
import time
import unittest

from machine import Desktop, enter_namespaces, start_bus, wait_for

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from service import (  # noqa: E402
    CHAT_CLOSED, CHAT_EXIT, CHAT_LINE, CHAT_READY, CHAT_REPLY, CLOSE_SESSION, CODE, LOGIN, RETRY,
    TERMINATE, TRANSCRIPT, TRANSCRIPT_DONE, UPLOAD, Pipe, Status, texts)

PROGRAM_DIR = pathlib.Path(sys.argv[1])


class Windows(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.desktop = Desktop("ann", 4711)
        cls.addClassCleanup(cls.desktop.end)
        uid = cls.desktop.user.pw_uid
        start_bus(cls.desktop.processes, cls.desktop.runtime / "bus", "session", user=uid)
        cls.desktop.environment |= {
            "DBUS_SESSION_BUS_ADDRESS": f"unix:path={cls.desktop.runtime}/bus", "NO_AT_BRIDGE": "1"}
        cls.desktop.spawn("openbox")
        cls.status = Status(cls.desktop)
        cls.place = pathlib.Path(tempfile.mkdtemp(prefix="windows-"))
        cls.addClassCleanup(shutil.rmtree, cls.place)
        shutil.copy(PROGRAM_DIR / "QMStreamerKIV", cls.place)
        shutil.copy(PROGRAM_DIR / "QMChat", cls.place)
        subprocess.run(["chown", "-R", str(uid), cls.place], check=True)

    def start(self, pipe, program, *arguments, title, hello=False):
        self.addCleanup(pipe.close)
        log = (self.desktop.home / program).open("wb")
        self.addCleanup(log.close)
        process = self.desktop.spawn(self.place / program, *arguments, stdout=log, stderr=log)
        self.addCleanup(process.terminate)
        user = pipe.accept(hello)
        if hello:
            self.assertEqual(user, "ann")
            self.desktop.focus(title)
        return process

    def x(self, *arguments):
        return subprocess.run(["xdotool", *map(str, arguments)], capture_output=True, text=True,
                              env=self.desktop.environment, timeout=20)

    def clipboard(self):
        return subprocess.run(["xclip", "-o", "-selection", "clipboard"], capture_output=True,
                              text=True, env=self.desktop.environment, timeout=20).stdout

    def test_on_demand_window(self):
        pipe = Pipe.on_demand(self.place, "QMFeatureKIV.sock")
        window = self.start(pipe, "QMStreamerKIV", title="Quillmere KIV", hello=True)
        self.status.set(BackendConnected="true", RelayConnected="true")
        pipe.send(CODE, b"123456789")
        time.sleep(0.3)
        self.x("key", "--delay", "50", "Tab", "space")
        self.assertTrue(wait_for(lambda: self.clipboard() == "123456789"), self.clipboard())

        self.status.set(RemoteSessionClients="['Bob <b>']", RemoteSessionIds="[int64 7]")
        time.sleep(0.3)
        self.x("key", "--delay", "50", "Tab", "space")
        self.assertEqual(pipe.recv(), (CLOSE_SESSION, b"7"))
        self.status.set(RemoteSessionClients="@as []", RemoteSessionIds="@ax []")

        self.x("key", "--delay", "80", "F10", "Down", "Return")
        self.desktop.focus("Send Debug logs")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (UPLOAD, b""))

        self.desktop.focus("Quillmere KIV")
        self.x("key", "alt+F4")
        self.assertEqual(pipe.recv(), (TERMINATE, b""))
        self.assertIsNone(pipe.recv())
        self.assertEqual(window.wait(10), 0)

    def test_the_on_demand_window_speaks_the_users_language(self):
        subprocess.run(["localedef", "-i", "eo", "-f", "UTF-8", self.place / "eo.UTF-8"], check=True)
        subprocess.run(["mount", "-t", "tmpfs", "none", "/usr/share/locale"], check=True)
        catalogue = pathlib.Path("/usr/share/locale/eo/LC_MESSAGES/com.quillmere.kiv.mo")
        catalogue.parent.mkdir(parents=True)
        subprocess.run(["msgfmt", "-o", catalogue, "-"], check=True, text=True, input="""
            msgid "" msgstr "Content-Type: text/plain; charset=UTF-8\\n"
            msgid "Quillmere KIV" msgstr "Quillmere ĈI TIE"
            msgid "Send Debug logs" msgstr "Sendi protokolojn" """)
        usual = self.desktop.environment
        self.addCleanup(setattr, self.desktop, "environment", usual)
        self.desktop.environment = usual | {"LANG": "eo.UTF-8", "LOCPATH": str(self.place)}
        pipe = Pipe.on_demand(self.place, "QMFeatureKIV.sock")
        self.start(pipe, "QMStreamerKIV", title="Quillmere ĈI TIE", hello=True)
        self.x("key", "--delay", "80", "F10", "Down", "Return")
        self.desktop.focus("Sendi protokolojn")

    def test_a_gateway_out_of_reach_takes_the_keyboard_once(self):
        config = self.place / "config"
        config.mkdir()
        self.addCleanup(shutil.rmtree, config)
        (config / "global.conf").write_text("[DEFAULT]\nCloudServerID=245\n")
        subprocess.run(["chown", "-R", str(self.desktop.user.pw_uid), config], check=True)
        pipe = Pipe.on_demand(self.place, "QMFeatureKIV.sock")
        self.start(pipe, "QMStreamerKIV", title="Gateway Address", hello=True)

        def visible():
            return self.x("search", "--onlyvisible", "--name", "Gateway Address").stdout

        self.x("type", "https://gateway.example:443/")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (LOGIN, b""))
        self.assertIn("CloudUserServer=gateway.example\n", (config / "global.conf").read_text())
        self.x("key", "Escape")
        self.assertTrue(wait_for(lambda: not visible()))
        time.sleep(6)  # until a notice can mean the new address
        pipe.send(RETRY)
        self.assertTrue(wait_for(visible))
        self.desktop.focus("Gateway Address")
        self.x("key", "Escape")
        self.assertTrue(wait_for(lambda: not visible()))
        pipe.send(RETRY)
        time.sleep(0.5)
        self.assertFalse(visible())

    def test_chat(self):
        pipe = Pipe("QMChatKIV.sock")
        program = self.start(pipe, "QMChat", "-s", "QMChatKIV.sock", title="Chat")
        self.assertEqual(pipe.recv()[0], CHAT_READY)
        self.status.set(ChatSessionId="'17'")
        line = "<b>Hi</b> \x1b[31mthere & \x07welcome"
        pipe.send(CHAT_LINE, texts("17", "Bob", line))
        self.desktop.focus("Chat")
        self.x("type", "Hello, Bob")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (CHAT_REPLY, texts("17", "ann", "Hello, Bob")))

        transcript = self.desktop.home / "transcript"
        pipe.send(TRANSCRIPT, texts("17", str(transcript)))
        time.sleep(0.3)
        self.status.set(ChatSessionId="''")
        self.assertEqual(pipe.recv(), (TRANSCRIPT_DONE, texts("17", str(transcript))))
        text = transcript.read_text()
        self.assertIn("Bob: <b>Hi</b>  [31mthere &  welcome\n", text)
        self.assertIn("ann: Hello, Bob\n", text)

        self.x("key", "alt+F4")
        self.desktop.focus("Close chat")
        pipe.send(CHAT_LINE, texts("18", "Cleo", "Hello"))  # takes the keyboard
        time.sleep(0.5)
        self.x("type", "Hi")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (CHAT_REPLY, texts("18", "ann", "Hi")))
        self.desktop.focus("Close chat")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (CHAT_CLOSED, b"17"))
        self.desktop.focus("Chat")
        self.x("key", "alt+F4")
        self.desktop.focus("Close chat")
        self.x("key", "Return")
        self.assertEqual(pipe.recv(), (CHAT_CLOSED, b"18"))

        # A line of a remote session that ended while this program started. Such chats take no answer.
        pipe.send(CHAT_LINE, texts("5", "Bob", "too late"), cmd_id=1)
        self.desktop.focus("Chat")
        self.x("type", "Hello")
        self.x("key", "Return")
        pipe.send(TRANSCRIPT, texts("5", str(transcript)))
        time.sleep(0.3)
        self.x("key", "alt+F4")
        self.assertEqual(pipe.recv(), (TRANSCRIPT_DONE, texts("5", str(transcript))))
        self.assertIn("Bob: too late\n", transcript.read_text())
        self.assertNotIn("Hello", transcript.read_text())
        self.desktop.focus("Close chat")
        self.x("key", "Return")
        self.assertTrue(wait_for(lambda: not self.x("search", "--name", "Closed").stdout))
        program.terminate()
        self.assertEqual(pipe.recv(), (CHAT_EXIT, b""))
        self.assertEqual(program.wait(10), 0)


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[1:], verbosity=2, warnings="ignore")
