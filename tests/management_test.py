"""Orders of the back end, from its side: programs, files and new versions of the service.

Usage: management_test.py PROGRAM_DIR [unittest arguments]
"""

import base64
import hashlib
import io
import json
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import time
import unittest
import zipfile

from host import Cloud, Host
from machine import PASSWORD, SYSTEM_BUS, Processes, add_user, enter_namespaces, start_bus, wait_for

PROGRAM_DIR = pathlib.Path(sys.argv[1])
FILES, PROGRAM = 12, 13  # kinds of reports

# systemd's unit for the installation runs, and apt keeps what it was to install.
STAND_INS = {
    "systemctl": "",
    "systemd-run": 'shift\n"$@" > /dev/null 2>&1 &\n',
    "apt": 'cp "$3" "$place/installed"\n',
}


class ManagementTest(unittest.TestCase):
    def setUp(self):
        self.place = pathlib.Path(tempfile.mkdtemp(prefix="management-"))
        self.addCleanup(shutil.rmtree, self.place, ignore_errors=True)
        self.place.chmod(0o755)
        processes = Processes()
        self.addCleanup(processes.end)
        start_bus(processes, SYSTEM_BUS)
        self.home = self.place / "ann"
        self.home.mkdir()
        self.user = add_user("ann", 4711, "/")
        os.chown(self.home, 4711, 4711)

        self.cloud = Cloud(self.place)
        self.addCleanup(self.cloud.end)
        self.backend = self.cloud.backend
        self.served = {}
        self.backend.answers["GET /f"] = self.backend.answers["HEAD /f"] = (
            lambda request: (200, self.served[request.path.removeprefix("/f/")]))
        self.backend.answers["PUT /up"] = {}
        self.backend.answers["POST /report_status"] = {"result": 20200}

        self.host = Host(PROGRAM_DIR, self.place / "program", self.cloud, settings={"LogLevel": 0})
        self.addCleanup(self.host.end)
        self.host.environment["PATH"] = f"{self.place}/bin:{os.environ['PATH']}"
        (self.place / "bin").mkdir()
        for name, script in STAND_INS.items():
            path = self.place / "bin" / name
            path.write_text(f'#!/bin/sh\nplace={self.place}\necho {name} "$@" >> $place/calls\n'
                            + script)
            path.chmod(0o755)
        self.log_in()

    def log_in(self):
        logins = self.backend.count("POST /service")
        self.host.start()
        self.backend.wait_for("POST /service", logins + 1)

    def order(self, **commands):
        """The next policy, which the back end asks the host to fetch, brings these orders."""
        policy = self.backend.answers["PUT /policy"]
        self.backend.answers["PUT /policy"] = {**policy, "commands": commands}
        self.assertEqual(self.host.stop()[0], 0)
        self.log_in()

    def serve(self, name, content):
        self.served[name] = content
        return {"url": f"https://localhost:{self.backend.port}/f/{name}?signature=top-secret",
                "checksum": hashlib.sha256(content).hexdigest()}

    def consent(self, action, checksums):
        """The back end allows the action to work as root, under the key that the two share."""
        key = self.host.dir / ".keyring/sensitive_data.aes256.key"
        if not key.exists():
            key.write_bytes(os.urandom(32))
        text = f"{action}-{checksums}-{int(time.time())}"
        return subprocess.run(
            ["openssl", "enc", "-aes-256-ecb", "-K", key.read_bytes().hex(), "-a", "-A"],
            input=text.encode(), stdout=subprocess.PIPE, check=True).stdout.decode()

    def account(self, password=PASSWORD):
        encrypted = subprocess.run(
            ["openssl", "pkeyutl", "-encrypt", "-pubin", "-inkey",
             self.host.dir / ".keyring/id.public_key.pem"],
            input=password.encode(), stdout=subprocess.PIPE, check=True).stdout
        return {"user": base64.b64encode(b"ann").decode(),
                "password": base64.b64encode(encrypted).decode()}

    def program(self, run, script, **more):
        file = self.serve(f"{run}.sh", script.encode())
        return {"action_id": "17", "action_log_id": run, "schedule_name": "Run Now",
                "command_url": file["url"], "checksum": file["checksum"], "max_log_size": 65536,
                "upload_log": f"https://localhost:{self.backend.port}/up/{run}", **more}

    def report(self, run):
        request = self.backend.wait_for(
            "POST /servers", timeout=60,
            matching=lambda r: r.path.endswith("/schedule_result")
            and json.loads(r.body).get("action_log_id") == run)
        return json.loads(request.body)

    def reports(self):
        return sum(r.path.endswith("/schedule_result") for r in self.backend.requests)

    def log_of(self, run):
        upload = self.backend.wait_for("PUT /up", matching=lambda r: r.path == f"/up/{run}")
        archive = zipfile.ZipFile(io.BytesIO(upload.body))
        self.assertEqual(archive.namelist(), [f"{run}.sh.log"])
        return archive.read(f"{run}.sh.log").decode()

    def assert_no_secret_in_logs(self, *secrets):
        for name in ("qmf", "qms"):
            for secret in ("top-secret", PASSWORD, *secrets):
                self.assertFalse(secret in self.host.log(name), secret)

    def test_programs(self):
        script = "#!/bin/sh\nid -un\necho \"$1\"\n"
        checksum = hashlib.sha256(script.encode()).hexdigest()
        for run, rights, name in (("1", {"default_credential": self.consent("17", checksum)}, "root"),
                                  ("2", self.account(), "ann")):
            with self.subTest(name):
                self.order(action_executable_linux=self.program(
                    run, script, parameters="'a  $(id)'", **rights))
                report = self.report(run)
                self.assertEqual((report["action_kind"], report["result"], report["log_file"]),
                                 (PROGRAM, 1, True))
                self.assertEqual(self.log_of(run), f"{name}\na  $(id)\n")
        self.order(action_executable_linux=self.program("3", script, **self.account("wrong")))
        self.assertEqual(self.report("3")["result"], -4)
        self.assertEqual(self.reports(), 3)
        self.assert_no_secret_in_logs(rights["password"])

    def test_a_restart_neither_repeats_nor_forgets_an_order(self):
        runs = self.home / "runs"
        self.order(action_executable_linux=self.program(
            "4", f"#!/bin/sh\necho $$ >> {runs}\nsleep 1000\n", **self.account()))
        self.assertTrue(wait_for(runs.exists, 30))
        _, seconds = self.host.stop()
        self.assertLess(seconds, 9)
        self.assertEqual(self.reports(), 0)
        program = pathlib.Path(f"/proc/{runs.read_text().strip()}/cmdline")
        self.assertFalse(program.exists() and program.read_bytes())  # dead ones have none

        self.log_in()  # the policy still has the order
        report = self.report("4")
        self.assertEqual((report["result"], report["log_file"]), (0, False))
        self.host.stop()
        self.assertEqual(self.reports(), 1)
        self.assertEqual(len(runs.read_text().split()), 1)
        self.assertEqual(list(pathlib.Path("/tmp").glob(".quillmere_streamer_17_*")), [])

    def test_files(self):
        one, two = self.serve("one", b"1" * 100_000), self.serve("two", b"2")
        files = [{"file_url": file["url"], "checksum": file["checksum"], **more}
                 for file, more in ((one, {"dest_path": f"{self.home}/new/one", "create_dir": True,
                                           "chmod": "0600"}),
                                    (two, {"dest_path": f"{self.place}/two"}))]
        self.order(action_file_linux={"action_id": "18", "action_log_id": "5", "files": files,
                                      **self.account()})
        report = self.report("5")
        self.assertEqual((report["action_kind"], report["result"]), (FILES, 0))
        self.assertEqual(report["data"]["download_result"],
                         [{"dest_path": files[0]["dest_path"], "result": 2},
                          {"dest_path": files[1]["dest_path"], "result": -10}])
        placed = self.home / "new/one"
        self.assertEqual(placed.read_bytes(), b"1" * 100_000)
        self.assertEqual((placed.stat().st_uid, placed.stat().st_mode & 0o777), (4711, 0o600))

        consent = self.consent("18", f"{one['checksum']},{two['checksum']}")
        self.order(action_file_linux={"action_id": "18", "action_log_id": "6", "files": files,
                                      "default_credential": consent})
        report = self.report("6")
        self.assertEqual([file["result"] for file in report["data"]["download_result"]], [1, 2])
        self.assertEqual((report["result"], report["user"]), (1, ""))
        self.assert_no_secret_in_logs(consent)

    def make_package(self):
        tree = self.place / "tree"
        (tree / "DEBIAN").mkdir(parents=True)
        (tree / "DEBIAN/control").write_text(
            "Package: streamer\nVersion: 9.9\nArchitecture: all\nMaintainer: m <m@example.com>\n"
            "Description: test\n")
        arch = subprocess.run(["dpkg", "--print-architecture"], capture_output=True,
                              text=True).stdout.strip()
        package = self.place / f"streamer_{arch}.deb"
        subprocess.run(["dpkg-deb", "--build", tree, package], check=True,
                       stdout=subprocess.DEVNULL)
        archive = self.place / "update.tar.gz"
        subprocess.run(["tar", "-C", self.place, "-czf", archive, package.name], check=True)
        return package.read_bytes(), archive.read_bytes()

    def test_update(self):
        package, archive = self.make_package()
        offer = {"version": "9.9.0.0", "url": self.serve("update.tar.gz", archive)["url"],
                 "sha1": hashlib.sha1(archive).hexdigest(), "notes_html": "Better"}
        self.backend.answers["GET /check_update"] = {"result": 20200, "data": offer}
        self.order(auto_update=True)
        calls = self.place / "calls"
        self.assertTrue(wait_for(lambda: calls.exists() and re.search(
            r"(?m)^systemctl start QMStreamer.service$", calls.read_text()), 30))
        self.assertEqual((self.place / "installed").read_bytes(), package)
        self.assertEqual(self.backend.count("POST /report_status"), 0)

        # The package was not really installed: the old version is what starts.
        self.backend.answers["PUT /policy"].pop("commands")
        self.host.stop()
        self.log_in()
        report = json.loads(self.backend.wait_for("POST /report_status").body)["status_update"][0]
        self.assertEqual((report["status_code"], report["data"]),
                         ("streamer_update_failure", {"reason_code": 202}))
        self.assert_no_secret_in_logs()


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[1:], verbosity=2, warnings="ignore")
