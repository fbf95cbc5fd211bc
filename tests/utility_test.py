"""The configuration utility as people and scripts use it, with a real service and the stand-in
back end, and the on-demand edition's launcher. Usage: utility_test.py PROGRAM_DIR [unittest
arguments]
"""

import os
import pathlib
import shutil
import socket
import subprocess
import sys
import tempfile
import threading
import unittest

from host import Cloud, Host
from machine import SYSTEM_BUS, Desktop, Processes, enter_namespaces, start_bus, wait_for

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from backend import CUT  # noqa: E402
from files import recv_line, send_line  # noqa: E402
from service import Pipe  # noqa: E402
from viewer import Viewer  # noqa: E402

PROGRAM_DIR = pathlib.Path(sys.argv[1]).resolve()
SCRIPTS = pathlib.Path(__file__).resolve().parents[1] / "script"
CHAT = 27  # the first message of its channel
ORDINARY_USER = 5  # games: an account that every system has

SETTINGS = {"team_code": "TEAM7", "deployment_settings": {
    "dev_name": {"setting": "Lab"}, "osc_auth": {"setting": "0"}}}


class UtilityTest(unittest.TestCase):
    def setUp(self):
        self.dir = pathlib.Path(tempfile.mkdtemp(prefix="utility_test"))
        self.dir.chmod(0o755)
        self.addCleanup(shutil.rmtree, self.dir)
        self.processes = Processes()
        self.addCleanup(self.processes.end)
        start_bus(self.processes, SYSTEM_BUS)
        self.cloud = Cloud(self.dir)
        self.addCleanup(self.cloud.end)
        self.backend = self.cloud.backend
        self.host = Host(PROGRAM_DIR, self.dir / "host", self.cloud,
                         settings={"CloudTeamCode": "", "ServerUUID": "DEVICE1"})
        self.addCleanup(self.host.end)

    def run_utility(self, *arguments, status=0, says="", **options):
        """Its standard output. `says`: a part of the standard error."""
        done = subprocess.run([self.host.dir / "QMUtility", *arguments], capture_output=True,
                              text=True, env=self.host.environment, timeout=60, **options)
        self.assertEqual(done.returncode, status, done.stdout + done.stderr)
        self.assertIn(says, done.stderr)
        if status == 0:
            self.assertEqual(done.stderr, "")
        return done.stdout

    def configure(self, key, value, **expected):
        return self.run_utility("--config", "--key", key, "--value", value, **expected)

    def config(self):
        return (self.host.dir / "config/global.conf").read_text()

    def test_a_newcomer_enrols_a_computer_and_takes_it_out_again(self):
        self.assertIn("--deploy CODE", self.run_utility())
        service = self.host.start()
        self.assertTrue(wait_for(lambda: "Wait online signal" in self.host.log(), 20))

        self.backend.answers["GET /deploy"] = {"result": 40300, "messages": ["No such code."]}
        before = self.config()
        self.run_utility("--deploy", "WRONG", status=1, says="No such code.")
        self.assertEqual(self.config(), before)

        self.backend.answers["GET /deploy"] = CUT
        self.run_utility("--deploy", "CODE1", status=1, says="can't be reached")

        self.backend.answers["GET /deploy"] = {"result": 20200, "data": SETTINGS}
        self.run_utility("--deploy", "code1", "--restart")
        self.assertEqual(self.backend.wait_for("GET /deploy", 3).path, "/deploy/CODE1")
        self.assertEqual(service.wait(20), 0)
        service = self.host.start()  # as systemd does
        self.assertEqual(self.backend.wait_for("GET /team").path, "/team/TEAM7")
        self.assertTrue(self.backend.wait_for("POST /service"))

        report = self.configure("list", "all")
        self.assertIn("Computer name: Lab\nDeployed by: T\n", report)
        self.backend.answers["DELETE /unlink_qms"] = {"result": 20200}
        self.assertIn("succeeded", self.run_utility("--remove", "--restart"))
        self.assertEqual(service.wait(30), 0)
        self.assertNotIn("TEAM7", self.config())

    def test_the_service_hears_of_a_new_name_and_uploads_its_logs(self):
        self.host.set(CloudTeamCode="TEAM1")
        self.host.start()
        self.assertTrue(self.backend.wait_for("PUT /servers"))
        self.configure("devname", "Büro 2")
        self.assertIn("Büro 2".encode(), self.backend.wait_for("POST /servers", 2).body)

        self.run_utility("--upload-log", status=1, says="Failed to upload log files")
        self.backend.answers.update({
            "POST /upload_log": {"result": 20200, "data": {
                "session_code": "S", "upload_url": f"https://localhost:{self.backend.port}/put"}},
            "PUT /upload_log": {"result": 20200},
            "POST /put": lambda _: {"slow": slow.wait(50)}})
        slow = threading.Event()
        with subprocess.Popen([self.host.dir / "QMUtility", "--upload-log"],
                              env=self.host.environment, stdout=subprocess.PIPE) as upload:
            self.backend.wait_for("POST /put")
            self.configure("devname", "Attic")  # waits for no upload
            self.assertIn(b"Attic", self.backend.wait_for("POST /servers", 3).body)
            slow.set()
            self.assertIn(b"Successfully", upload.communicate(timeout=60)[0])

    def test_each_key_writes_what_it_says_and_a_refused_value_nothing(self):
        no_service = "Failed to connect"
        for key, value, stored, says in (
                ("securitycode", "secret", "PW=", ""),
                ("sec_opt", "2", "ReqPassword=24", no_service),
                ("sec_opt", "1x", "ReqPassword=20", no_service),
                ("req_perm", "1", "ReqPermission=2", ""),
                ("sound", "1", "MuteServerAudio=1", ""),
                ("log_level", "err", "LogLevel=4", ""),
                ("log_sink", "syslog", "LogSink=1", ""),
                ("idle_session_timeout", "9999", "IdleSessionTimeout=9999", ""),
                ("sync_keyboard_locks", "1", "", ""),
                ("sync_keyboard_locks", "0", "NoSyncKeyboardLocks=1", ""),
                ("fips", "1", "EnableFips=1", no_service),
                ("relayfe", "front", "CloudRelayFrontEnd=front", no_service),
                ("resetportal", "1", "", ""),
                ("server_id", "beqa", "CloudServerID=241", "")):
            with self.subTest(key=key):
                self.configure(key, value, status=1 if says else 0, says=says)
                self.assertIn(stored, self.config())
        self.assertNotIn("secret", self.config())

        before = self.config()
        for key, value, says in (
                ("sec_opt", "3", "Accepted values: 0, 1, 2"), ("sec_opt", "two", "0, 1, 2"),
                ("sec_opt", "99999999999", "0, 1, 2"), ("req_perm", "4", "0, 1, 2, 3"),
                ("sound", "x", "sound option"), ("log_level", "error", "warn, err"),
                ("idle_session_timeout", "10000", "(0 - 9999)"),
                ("idle_session_timeout", "30min", "(0 - 9999)"),
                ("idle_session_timeout", "abc", "(0 - 9999)"), ("fips", "yes", "FIPS"),
                ("server_id", "1", "server ID"), ("nonsense", "1", "nonsense=1"),
                ("fips", "", "missing")):
            with self.subTest(key=key):
                self.configure(key, value, status=1, says=says)
        for arguments in (["--restart"], ["--deplyo", "X"], ["deploy", "X"]):
            self.run_utility(*arguments, status=1, says="Nothing was done")
        self.assertEqual(self.config(), before)

    def test_an_ordinary_user_is_told_what_is_missing(self):
        (self.host.dir / "config/global.conf").chmod(0o600)
        before = self.config()
        for arguments in (["--deploy", "CODE1"], ["--remove"], ["--get-rmm-uri"],
                          ["--config", "--key", "devname", "--value", "X"],
                          ["--config", "--key", "list", "--value", "all"]):
            self.run_utility(*arguments, status=1, says="as root", user=ORDINARY_USER)
        self.assertEqual(self.run_utility("--version", user=ORDINARY_USER), "3.8.2.0\n")
        self.assertEqual(self.config(), before)
        self.assertEqual(self.backend.requests, [])

    def test_links_of_a_management_tool(self):
        base = "qz-streamer://com.quillmere.streamer"
        self.host.start()
        self.assertTrue(wait_for(lambda: "Wait online signal" in self.host.log(), 20))
        self.run_utility("--handle-uri", f"{base}?rmm_code=R+1%26&rmm_session_pwd=p%C3%A4ss"
                                         "&securitycode=topsecret&req_perm=1&hidetrayicon=1")
        self.assertTrue(self.backend.wait_for("PUT /user"))
        self.assertEqual(self.run_utility("--get-rmm-uri"),
                         f"{base}?rmm_code=R%201%26&rmm_session_pwd=****&rmm_session_pwd_ttl=120"
                         "&sec_opt=0&securitycode=*********&req_perm=1&hidetrayicon=1\n")
        for link, says in (
                ("", "Nothing was done"), ("no link", "Invalid URI"),
                (f"{base}", "Empty query"), ("http://com.quillmere.streamer?a=b", "scheme"),
                ("qz-streamer://evil?rmm_code=1", "host"), (f"{base}?x=1", "Failed setting x to 1"),
                (f"{base}?sec_opt=7", "Invalid option for sec_opt: 7"),
                (f"{base}?sec_opt=on", "Invalid option for sec_opt: on"),
                (f"{base}?rmm_code", "rmm_handle_query(rmm_code, ) failed"),
                (f"{base}?rmm_session_pwd_ttl=abc", "Invalid option")):
            with self.subTest(link=link):
                self.run_utility("--handle-uri", link, status=1, says=says)
        log = (self.host.dir / "log/qmu.log").read_text()
        for secret in ("topsecret", "päss", "p%C3%A4ss"):
            self.assertNotIn(secret, log + self.config())


class LauncherTest(unittest.TestCase):
    """The folder that script/build makes, started by an ordinary user on his desktop."""

    @classmethod
    def setUpClass(cls):
        cls.dir = pathlib.Path(tempfile.mkdtemp(prefix="launcher_test"))
        cls.dir.chmod(0o755)
        cls.addClassCleanup(shutil.rmtree, cls.dir)
        cls.processes = Processes()
        cls.addClassCleanup(cls.processes.end)
        cls.desktop = Desktop("helped", 4321)
        cls.addClassCleanup(cls.desktop.end)
        cls.desktop.spawn("openbox")
        start_bus(cls.processes, SYSTEM_BUS)
        cls.cloud = Cloud(cls.dir)
        cls.addClassCleanup(cls.cloud.end)
        cls.cloud.backend.service_token = "123456789"  # the share code

        bus = cls.desktop.runtime / "bus"
        start_bus(cls.processes, bus, "session", user=4321, group=4321)
        cls.folder = cls.dir / "kiv"
        subprocess.run([SCRIPTS / "stage-kiv", PROGRAM_DIR, cls.folder], check=True)
        files = cls.folder / "files"
        (files / "enc2.bin").write_text("1," + "k" * 32)
        (files / "config/global.conf").write_text(
            f"[DEFAULT]\nCloudServerID=245\nCloudUserServer=localhost\nLogLevel=1\n"
            f"CloudUserPort={cls.cloud.backend.port}\n[INSTALL]\n"
            "FallbackAccount=device@example.com\nFallbackPassword=0123456789abcdef\n")
        cls.program(cls.dir / "bin/zenity", f'echo "$*" >>{cls.dir}/dialogues; exit 1')
        (cls.dir / "dialogues").touch()
        os.chown(cls.dir / "dialogues", 4321, 4321)  # the edition stays root's, who has built it
        cls.environment = {
            **cls.desktop.environment, "NO_AT_BRIDGE": "1", "PATH": f"{cls.dir}/bin:{os.environ['PATH']}",
            "DBUS_SESSION_BUS_ADDRESS": f"unix:path={bus}",
            "SSL_CERT_FILE": str(cls.cloud.pki.ca), "CURL_CA_BUNDLE": str(cls.cloud.pki.ca)}

    @staticmethod
    def program(path, script):
        path.parent.mkdir(exist_ok=True)
        path.unlink(missing_ok=True)
        path.write_text(f"#!/bin/sh\n{script}\n")
        path.chmod(0o755)

    def launch(self, **environment):
        return self.processes.spawn(
            self.folder / "QuillmereKIV", env={**self.environment, **environment}, text=True,
            stderr=subprocess.PIPE, user=4321, group=4321, extra_groups=[])

    def refuses(self, text, **environment):
        (self.dir / "dialogues").write_text("")
        launcher = self.launch(**environment)
        self.assertIn(text, launcher.communicate(timeout=30)[1])
        self.assertEqual(launcher.returncode, 0)
        return (self.dir / "dialogues").read_text()

    def x(self, program, *arguments):
        return subprocess.run([program, *arguments], capture_output=True, text=True, timeout=30,
                              env=self.desktop.environment).stdout

    def press(self, *keys):
        self.desktop.focus("Quillmere KIV")
        self.x("xdotool", "key", "--delay", "50", *keys)

    def copied_code(self):
        """Pressed in the window, the share code goes to the clipboard. Empty until it is shown."""
        self.press("Tab", "space")
        return self.x("xclip", "-o", "-selection", "clipboard")

    def chat(self, code):
        """Lines go both ways, in a window on this side."""
        link, result, _ = Viewer(self.cloud.relay, token=code).open_channel(
            "chat", CHAT, displayName="Ann")
        self.assertEqual(result, 0)
        send_line(link, "Can you see me?")
        self.desktop.focus("^Chat$")
        self.x("xdotool", "type", "Yes, I can")
        self.x("xdotool", "key", "Return")
        self.assertEqual(recv_line(link), "Yes, I can")
        link.close()

    def test_a_viewer_helps_until_the_window_is_closed(self):
        launcher = self.launch()
        self.assertTrue(self.cloud.backend.wait_for("POST /service"))
        code = wait_for(self.copied_code, 30)
        self.assertEqual(code, "123456789")
        session = Viewer(self.cloud.relay, token=code).open()
        self.assertEqual(session.result, 0)
        session.frame()
        self.chat(code)

        self.assertIn("--error", self.refuses("already running"))
        self.assertIsNone(launcher.poll())
        self.press("alt+F4")
        self.assertTrue(session.link.wait_closed())
        self.assertEqual(launcher.wait(30), 0)

    def test_says_why_it_does_not_start(self):
        self.assertIn("--notification", self.refuses("Wayland", XDG_SESSION_TYPE="wayland"))
        self.assertIn("--error", self.refuses(
            "message bus", DBUS_SESSION_BUS_ADDRESS="unix:path=/nowhere"))
        self.program(self.dir / "bin/ldd", 'echo "libodd.so.1 => not found"')
        self.assertIn("--question", self.refuses("libodd.so.1"))
        (self.dir / "bin/ldd").unlink()

    def test_tells_that_its_socket_is_taken(self):
        pipe = Pipe.on_demand(self.folder / "files", "QMFeatureKIV.sock")
        self.addCleanup(pipe.close)
        for _ in range(2):  # as many as it keeps waiting
            client = socket.socket(socket.AF_UNIX)
            self.addCleanup(client.close)
            client.connect(pipe.listener.getsockname())
        self.assertIn("does not get through", self.refuses(""))


if __name__ == "__main__":
    enter_namespaces()
    # An installation on this machine would be preferred to the test's own.
    subprocess.run(["mount", "-t", "tmpfs", "none", "/opt"], check=True)
    unittest.main(argv=sys.argv[1:], verbosity=2, warnings="ignore")
