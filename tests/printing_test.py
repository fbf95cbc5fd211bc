"""What is printed on the host comes out at the viewer: with a real CUPS, on a whole machine.

Usage: printing_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import pathlib
import shutil
import struct
import subprocess
import sys
import unittest

from cups import has_queue, start_cups
from machine import enter_namespaces, wait_for
from scene import Scene

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from viewer import COMMANDS, DATA_CHANNEL, DATA_S2C, Viewer  # noqa: E402

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])

QUEUE = "Quillmere_PDF_Printer"
PRINT_REPORT = "51"


class PrintingTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.scene = cls.enterClassContext(Scene(PROGRAM_DIR, BUILD_DIR))
        cls.addClassCleanup(shutil.copytree, cls.scene.host.dir / "log",
                            BUILD_DIR / "Testing/Printing", dirs_exist_ok=True)
        # CUPS soon forgets old jobs here, as a busy host's does.
        start_cups(cls.scene.desktop.processes, MaxJobs=3)
        backend = cls.scene.cloud.backend
        backend.answers["POST /session"] = lambda request: {
            **backend.session_answer(request),
            "commands": {"aggregate_permission": "80" if request.query["qmc_dev_uuid"] == "onlooker" else "90"}}

    def restart(self, **settings):
        self.scene.host.stop()
        self.scene.host.set(**settings)
        self.scene.start()

    def open(self, name):
        session = Viewer(self.scene.cloud.relay, name=name).open(features=COMMANDS | DATA_CHANNEL)
        self.assertEqual(session.result, 0)
        self.addCleanup(session.link.close)
        return session

    def print(self, title, content="A page.\n"):
        """As a program of the desktop's user does it."""
        text = self.scene.desktop.home / title
        text.write_text(content)
        self.assertEqual(self.scene.desktop.spawn("lp", "-d", QUEUE, "-t", title, text).wait(), 0)

    def check_arrival(self, session, title):
        announced = ""
        while True:
            name, content = session.take_item(60)
            if not name.startswith("PNT"):
                continue
            if content is not None:
                break
            announced = name
        self.assertEqual(name, announced)
        pdf, = (self.scene.desktop.home / "PDF").glob(f"{title}*.pdf")
        document = pdf.read_bytes()
        size = len(document) + 1
        header = (struct.pack("<8sI4xI44x", b"1.0.0.0", 0xFB, size + 64)
                  + struct.pack("<4s8x2I", b"1.0", 1, size))
        self.assertEqual(content, header + document + b"\0")

    def test_documents_reach_the_viewer(self):
        host = self.scene.host
        for by_api, road in ((1, "via CUPS API"), (0, "by monitoring logs")):
            with self.subTest(road):
                self.restart(ForceUsingCupsLib=by_api)
                onlooker, session = self.open("onlooker"), self.open("viewer")
                self.assertTrue(wait_for(lambda: has_queue(QUEUE), 30))
                self.print("early")  # before anybody looks
                self.check_arrival(session, "early")
                self.assertIn(f"Retrieving printer job informations {road}", host.log())
                for number in range(4):
                    self.print(f"page{number}")
                    self.check_arrival(session, f"page{number}")
                self.assertNotIn(b"PNT", onlooker.link.queues[DATA_S2C])
                session.end()
                onlooker.end()
                self.assertTrue(wait_for(lambda: not has_queue(QUEUE), 20))
                for pdf in (self.scene.desktop.home / "PDF").iterdir():
                    pdf.unlink()
        last = self.scene.cloud.backend.wait_for(
            "POST /session", 10, matching=lambda r: r.query["category"] == PRINT_REPORT)
        self.assertEqual(last.query["result"], "1")

    def test_a_cancelled_document_stays_here(self):
        self.restart(ForceUsingCupsLib=1)
        session = self.open("viewer")
        self.assertTrue(wait_for(lambda: has_queue(QUEUE), 30))
        folder = self.scene.desktop.home / "PDF"
        self.print("long", "A line.\n" * 100_000)
        self.assertTrue(wait_for(lambda: list(folder.glob("long*")), 30))
        subprocess.run(["cancel", QUEUE], check=True)
        self.print("next")
        self.check_arrival(session, "next")

    def test_a_killed_service_leaves_nothing_in_cups(self):
        host = self.scene.host
        self.open("viewer")
        self.assertTrue(wait_for(lambda: has_queue(QUEUE), 30))
        host.service.kill()
        host.service.wait()
        self.scene.start()
        self.assertTrue(wait_for(lambda: not has_queue(QUEUE), 20))


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2, warnings="ignore")
