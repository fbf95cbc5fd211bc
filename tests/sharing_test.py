"""Files that are copied or dragged on one side, and pasted or dropped on the other, with the
file managers of a desktop.

Usage: sharing_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import os
import pathlib
import shutil
import sys
import time
import unittest

from file_window import FileWindow, make_folder
from machine import Desktop, enter_namespaces, hanging_disk, wait_for
from scene import TERMINAL, Scene

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from sharing import CAPABILITIES, FEATURES, SharingViewer  # noqa: E402
from viewer import SHARING, Viewer  # noqa: E402

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])
MANAGERS = "thunar", "nautilus"
CONTENT = {"a b#1.txt": os.urandom(1_000_000), "empty": b"", "docs": None,
           "docs\\c.txt": b"in a folder"}


class SharingTest:
    on_demand = False

    @classmethod
    def setUpClass(cls):
        cls.scene = cls.enterClassContext(Scene(PROGRAM_DIR, BUILD_DIR, cls.on_demand))
        cls.desktop = cls.scene.desktop
        cls.mount = cls.desktop.runtime / "quillmerefuse"
        cls.scene.cloud.backend.permission = SHARING

    @classmethod
    def tearDownClass(cls):
        shutil.copytree(cls.scene.host.dir / "log", BUILD_DIR / f"Testing/Sharing{cls.__name__}",
                        dirs_exist_ok=True)

    def setUp(self):
        relay = self.scene.cloud.relay
        session = Viewer(relay).open(FEATURES, CAPABILITIES)
        self.addCleanup(session.link.close)
        self.assertTrue(wait_for(lambda: session.clipboard_on))
        self.viewer = SharingViewer(relay, session)

    def tearDown(self):
        self.viewer.session.link.close()
        self.assert_nothing_left()

    def assert_nothing_left(self):
        self.assertTrue(wait_for(lambda: not self.is_mounted()))
        self.assertTrue(wait_for(lambda: not os.path.lexists(self.mount)))

    def is_mounted(self):  # a user's own mount shows nothing to others
        return str(self.mount) in pathlib.Path("/proc/mounts").read_text()

    def open_folder(self, manager, name, files=()):
        folder = make_folder(self.desktop, f"{name}-{manager}", files)
        window = FileWindow(self.desktop, manager, folder)
        self.addCleanup(window.close)
        return folder, window

    def manage_windows(self):
        self.addCleanup(self.desktop.spawn("openbox").terminate)

    def wait_for_files(self, folder):
        """All that the viewer has are there, whole."""
        def arrived():
            paths = {folder / name[3:].replace("\\", "/"): content
                     for name, content in self.viewer.files.items()}
            return all(path.is_dir() if content is None else
                       path.is_file() and path.read_bytes() == content
                       for path, content in paths.items())
        self.assertTrue(wait_for(arrived, 20), (list(folder.rglob("*")), self.viewer.requests))
        self.assertEqual(self.viewer.errors, [])

    def test_pastes_the_viewers_files(self):
        self.manage_windows()
        for manager in MANAGERS:
            with self.subTest(manager):
                folder, window = self.open_folder(manager, "paste")
                self.viewer.copy(CONTENT)
                self.assertTrue(wait_for(lambda: self.desktop.paste("text/uri-list")))
                window.paste()
                self.wait_for_files(folder)

    def test_a_text_is_not_replaced_by_files_that_were_copied_before_it(self):
        self.viewer.copy(CONTENT, meanwhile=lambda: self.viewer.session.copy("newer"))
        self.assertTrue(wait_for(lambda: self.desktop.paste() == "newer"))
        time.sleep(1)
        self.assertEqual(self.desktop.paste(), "newer")

    def test_a_viewer_offers_and_learns_no_more_than_he_may(self):
        backend = self.scene.cloud.backend
        self.addCleanup(setattr, backend, "permission", SHARING)
        self.desktop.copy("mine")
        # All but: files to the host, the clipboard to the host, files to the viewer.
        for permission in "E00B7", "B00B7", "D00B7":
            with self.subTest(permission):
                backend.permission = permission
                session = Viewer(self.scene.cloud.relay).open(FEATURES, CAPABILITIES)
                self.addCleanup(session.link.close)
                self.assertTrue(wait_for(lambda s=session: s.clipboard_on))
                if permission == "D00B7":
                    folder = make_folder(self.desktop, "secret", {"name": b""})
                    self.desktop.copy(f"file://{folder}/name")  # as a text too
                    with self.assertRaises(TimeoutError):
                        while True:
                            self.assertNotIn(b"secret", session.take_item(2)[1])
                else:
                    SharingViewer(self.scene.cloud.relay, session).copy(CONTENT)
                    time.sleep(2)
                self.assertFalse(self.is_mounted())
                session.end()
        self.assertNotIn(self.mount.name, self.desktop.paste("text/uri-list"))

    def test_a_lost_viewer_is_an_error_to_the_program_that_pastes(self):
        program = self.begin_endless_copy()
        self.viewer.session.link.close()
        self.assertNotEqual(program.wait(20), 0)

    def begin_endless_copy(self):
        self.viewer.request("updateClipboard", files=[
            {"copyPath": "never sent", "fileName": "big", "isFolder": "0", "fileSize": "1000000"}])
        self.assertTrue(wait_for(self.is_mounted))
        program = self.desktop.spawn("cp", self.mount / "big", self.desktop.home / "big")
        self.viewer.wait_for("fileCP")
        return program


class Daemon(SharingTest, unittest.TestCase):
    def test_the_files_go_with_the_user_who_could_paste_them(self):
        self.viewer.copy(CONTENT)
        self.assertTrue(wait_for(self.is_mounted))
        other = Desktop("bob", 4712)
        self.addCleanup(other.end)
        self.addCleanup(self.desktop.activate)
        other.activate()
        self.assert_nothing_left()

    def test_a_killed_service_leaves_nothing_to_the_next(self):
        program = self.begin_endless_copy()
        self.scene.host.service.kill()
        self.assertNotEqual(program.wait(20), 0)
        self.scene.start()
        self.assert_nothing_left()

    def test_a_disk_that_hangs_holds_no_session(self):
        folder = make_folder(self.desktop, "hangs")
        disk = folder / "disk"
        disk.mkdir()
        self.enterContext(hanging_disk(disk))
        self.desktop.copy(f"file://{folder}")
        time.sleep(1)  # by then its files are being listed, which nothing tells
        self.viewer.copy(CONTENT)
        self.assertTrue(wait_for(lambda: self.mount.name in self.desktop.paste("text/uri-list")))
        backend = self.scene.cloud.backend
        reports = backend.count("POST /session")
        self.viewer.session.link.close()
        backend.wait_for("POST /session", reports + 1, timeout=15)

    def test_a_newer_text_ends_the_list_of_files_that_were_copied_before_it(self):
        folder = make_folder(self.desktop, "slow")
        disk = folder / "disk"
        disk.mkdir()
        with hanging_disk(disk):
            self.desktop.copy(f"file://{folder}")
            time.sleep(1)
            self.desktop.copy("newer")
            time.sleep(1)
        time.sleep(1)
        self.assertIsNone(self.viewer.find("updateClipboard"))

    def test_offers_what_is_copied_here(self):
        self.manage_windows()
        for manager in MANAGERS:
            with self.subTest(manager):
                self.viewer.requests.clear()
                _, window = self.open_folder(manager, "copy", {"a b#+%.txt": b"copied"})
                request = window.copy_until(lambda: self.viewer.find("updateClipboard"))
                file, = request["files"]
                self.assertEqual((file["fileName"], file["fileSize"]), ("a b#+%.txt", "6"))
                self.assertEqual(self.viewer.channel.download(file["copyPath"]), b"copied")

    def test_tells_every_viewer_what_is_copied_here(self):
        self.manage_windows()
        relay = self.scene.cloud.relay
        session = Viewer(relay).open(FEATURES, CAPABILITIES)
        self.addCleanup(session.link.close)
        self.assertTrue(wait_for(lambda: session.clipboard_on))
        viewers = self.viewer, SharingViewer(relay, session)
        folder = make_folder(self.desktop, "copy-for-all")
        (folder / "many").mkdir()  # so that one list is asked for while the other is made
        for number in range(5000):
            (folder / "many" / str(number)).touch()
        window = FileWindow(self.desktop, "thunar", folder)
        self.addCleanup(window.close)
        told = [lambda viewer=viewer: viewer.find("updateClipboard") for viewer in viewers]
        window.copy_until(lambda: any(find() for find in told))
        for find in told:
            self.assertTrue(wait_for(find, 20))
            self.assertEqual(len(find()["files"]), 5001)

    def test_drops_the_viewers_files(self):
        self.manage_windows()
        for manager in MANAGERS:
            with self.subTest(manager):
                self.viewer.requests.clear()
                self.viewer.session.move(1200, 650)
                folder, _ = self.open_folder(manager, "drop")
                files = self.viewer.describe(CONTENT, "dragPath")
                self.viewer.request("fileDragEnter",
                                    files=[f for f in files if "\\" not in f["fileName"]])
                request = self.viewer.wait_for("fileListRequest")
                time.sleep(0.3)  # as many places are looked at before the drop
                self.viewer.session.move(400, 600)
                self.viewer.request("fileDropped")
                self.viewer.request("fileListResponse", ID=request["ID"], files=files)
                self.wait_for_files(folder)

    def drag_away(self, icon):
        """The viewer's pointer drags an icon and leaves; what the host says of the files."""
        session, (x, y) = self.viewer.session, icon
        for _ in range(3):  # the file manager may still be busy with its window
            session.move(x, y)
            session.input(0x05, 0, y << 16 | x)
            for step in range(10):
                session.move(x + 10 * step, y)
                time.sleep(0.05)
            self.viewer.request("fileDragQuery")
            if answer := wait_for(lambda: self.viewer.find("fileDragQuery"), 7):
                return answer
        raise TimeoutError("no drag was caught")

    def test_catches_a_drag_to_the_viewer(self):
        self.manage_windows()
        # Their list is longer than what programs hand over at once.
        many = {f"b{number}" + "ä" * 100: b"" for number in range(700)}
        for manager, icon, more in ("thunar", (267, 430), many), ("nautilus", (133, 424), {}):
            with self.subTest(manager):
                self.viewer.requests.clear()
                folder, window = self.open_folder(manager, "drag", {"a b.txt": b"dragged", **more})
                window.select_all()
                answer = self.drag_away(icon)
                path = str(folder / "a b.txt")
                self.assertEqual(len(answer["files"]), 1 + len(more))
                self.assertIn({"dragPath": path, "fileName": "a b.txt", "isFolder": "0"},
                              answer["files"])
                time.sleep(5.5)  # the viewer's user looks for a place
                self.viewer.request("fileListRequest", ID="7", files=[
                    {"dragPath": path}, {"dragPath": "/etc"}])
                answer = self.viewer.wait_for("fileListResponse")
                self.assertEqual(answer["ID"], "7")
                self.assertEqual([file["dragPath"] for file in answer["files"]], [path])
                self.assertEqual(self.viewer.channel.download(path), b"dragged")

    def test_a_drag_that_came_back_presses_no_key(self):
        self.manage_windows()
        self.open_folder("thunar", "back", {"a b.txt": b"dragged"})
        self.drag_away((232, 430))
        self.viewer.request("fileDragLeave")
        session = self.viewer.session
        session.input(0x06, 0, 600 << 16 | 500)
        session.click(*TERMINAL)
        time.sleep(6)
        session.type("after\r")
        self.assertTrue(wait_for(lambda: "after" in self.scene.typed.read_text()))
        self.assertNotIn("\x1b", self.scene.typed.read_text())


class OnDemandEdition(SharingTest, unittest.TestCase):
    on_demand = True


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2, warnings="ignore")
