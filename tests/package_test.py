"""What the package does to a computer beside unpacking its files, and whom it lets do what there.

Usage: package_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import grp
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import unittest

from machine import enter_namespaces

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])
SCRIPTS = pathlib.Path(__file__).resolve().parents[1] / "config/debian"
INSTALLED = pathlib.Path("/opt/quillmere-streamer")
GROUP = "quillmere-streamer"
MEMBER = "games"  # an ordinary account that every system has


def install():
    shutil.copytree(PROGRAM_DIR, INSTALLED, dirs_exist_ok=True)
    for name in ("global.conf", "region.json"):
        (INSTALLED / "config" / name).rename(INSTALLED / "config" / f"{name}.new")
    subprocess.run([SCRIPTS / "postinst", "configure"], check=True)


def purge():
    for action in ("remove", "purge"):
        subprocess.run([SCRIPTS / "postrm", action], check=True)


class PackageTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        """All that is changed is of this mount namespace only."""
        shutil.copytree("/etc", "/run/etc", symlinks=True)
        subprocess.run(["mount", "--bind", "/run/etc", "/etc"], check=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "mode=755", "none", "/opt"], check=True)

    def setUp(self):
        install()
        self.addCleanup(purge)
        subprocess.run(["usermod", "-aG", GROUP, MEMBER], check=True)

    def as_member(self, *command):
        return subprocess.run(command, user=MEMBER, group=MEMBER, extra_groups=[GROUP],
                              cwd=INSTALLED, capture_output=True, text=True)

    def test_it_comes_back_after_a_purge(self):
        purge()
        self.assertFalse(INSTALLED.exists())
        self.assertNotIn(GROUP, pathlib.Path("/etc/group").read_text())
        install()
        self.assertEqual(grp.getgrnam(GROUP).gr_mem, [])

    def test_its_group_changes_settings_and_no_program(self):
        table = INSTALLED / "config/region.json"
        table.write_text('{"region_code":"US"}')
        done = self.as_member("./QMUtility", "--config", "--key", "server_id", "--value", "gateway")
        self.assertEqual((done.returncode, done.stderr), (0, ""))
        self.assertIn("CloudServerID=245", (INSTALLED / "config/global.conf").read_text())
        self.assertEqual(table.read_text(), "")
        (INSTALLED / "log/qmf.log").touch()
        for command in (["mv", "config/ssl", "config/old"], ["touch", "config/ssl/openssl.cnf"],
                        ["mv", "log/qmf.log", "log/old"], ["touch", "new"],
                        ["ln", "-s", "/etc/shadow", "log/qmf.1.log"]):
            with self.subTest(command):
                self.assertNotEqual(self.as_member(*command).returncode, 0)

    def test_members_keep_a_log_and_leave_no_link_to_an_update(self):
        log = INSTALLED / "log/qmu.log"

        def logs(**user):
            before = log.stat().st_size
            subprocess.run([INSTALLED / "QMUtility", "--version"], stdout=subprocess.DEVNULL,
                           check=True, **user)
            return log.stat().st_size > before

        member = {"user": MEMBER, "group": MEMBER, "extra_groups": [GROUP]}
        self.assertTrue(logs(**member))
        with log.open("a") as full:
            full.write("x" * 2**20)
        subprocess.run([INSTALLED / "QMUtility", "--version"], stdout=subprocess.DEVNULL)
        self.assertLess(log.stat().st_size, 2**20, "begun anew")
        self.assertTrue(logs(**member))

        (INSTALLED / "log").chmod(0o3775)  # as it once was
        self.as_member("ln", "-s", "/run/victim", "log/qmf.log")
        install()
        self.assertEqual(os.listdir(INSTALLED / "log"), ["qmu.log", "qmu.1.log"])
        self.assertTrue(logs(**member))

    def test_an_order_that_installs_or_removes_it_is_not_cut_off(self):
        tools = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        os.makedirs("/run/systemd/system", exist_ok=True)
        self.addCleanup(os.rmdir, "/run/systemd/system")
        for name, answer in (("systemctl", f"[ $1 != show ] || echo {os.getpid()}; "
                                           "[ $1 != is-enabled ]"),
                             ("systemd-run", ":"), ("grep", "[ $WHOSE = service ]")):
            (tools / name).write_text(f'#!/bin/sh\necho {name} "$@" >>{tools}/calls\n{answer}\n')
            (tools / name).chmod(0o755)

        def last_call(whose, *script):
            """Started by a program of the service, which this one stands for, or not."""
            subprocess.run([SCRIPTS / script[0], script[1]], check=True, env=os.environ | {
                "PATH": f"{tools}:{os.environ['PATH']}", "WHOSE": whose})
            return (tools / "calls").read_text().splitlines()[-1]
        for script, command in ((("postinst", "configure"), "systemctl try-restart"),
                                (("prerm", "remove"), "systemctl stop")):
            self.assertEqual(last_call("user", *script), f"{command} QMStreamer.service")
            self.assertRegex(last_call("service", *script),
                             fr"^systemd-run .* tail --pid=\d+ .*; .*{command}")

    def test_an_update_has_a_higher_version(self):
        settings = (BUILD_DIR / "CPackConfig.cmake").read_text()
        package, = re.findall(r'set\(CPACK_PACKAGE_VERSION "(.*)"\)', settings)
        program = subprocess.run([INSTALLED / "QMUtility", "--version"], capture_output=True,
                                 text=True, check=True).stdout
        self.assertEqual(package, program.strip())
        self.assertIn(f'"{package}"', (INSTALLED / "config/region.json").read_text())


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2)
