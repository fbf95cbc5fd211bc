"""A viewer's USB device appears on the host: through the whole service, to the stand-in of the
program that makes it one.

Usage: usb_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import json
import os
import pathlib
import shutil
import signal
import sys
import unittest

from machine import enter_namespaces, wait_for
from scene import Scene

PEERS = pathlib.Path(__file__).parent / "peers"
sys.path.insert(0, str(PEERS))
from files import recv_record, send_record  # noqa: E402
from usb_program import device_data  # noqa: E402
from viewer import COMMANDS, Link, Viewer  # noqa: E402

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])


class UsbTest(unittest.TestCase):
    def setUp(self):
        self.scene = self.enterContext(Scene(PROGRAM_DIR, BUILD_DIR))
        self.host = self.scene.host
        self.addCleanup(shutil.copytree, self.host.dir / "log", BUILD_DIR / "Testing/Usb",
                        dirs_exist_ok=True)
        self.scene.cloud.backend.permission = "7090"

    def open(self):
        session = Viewer(self.scene.cloud.relay).open(
            features=COMMANDS, capabilities={"ackWithJson": True, "remoteUSB": True, "usbOp": 2})
        self.assertEqual(session.result, 0)
        self.addCleanup(session.link.close)
        self.assertTrue(wait_for(lambda: session.session_id))
        return session

    def open_channel(self, session):
        relay = self.scene.cloud.relay
        session.viewer.request_channel("usbop")
        link = Link(relay.take("usbop"))
        self.addCleanup(link.close)
        link.send_message(39, bytes(20) + json.dumps(
            {"remoteSessionID": session.session_id,
             "sessionKey": session.details["sessionKey"]}).encode() + b"\0")
        self.assertEqual(link.recv_message(), (40, b"\0{}"))
        return link

    def ask(self, link, request, data=b"", device="dev1"):
        send_record(link, {"request": request, "hardwareID": device}, data)
        return recv_record(link)

    def test_a_device_comes_back_after_its_program_died(self):
        self.assertNotIn("remoteUSB", self.open().details)
        program = self.host.dir / "QMUsb"
        shutil.copy(PEERS / "usb_program.py", program)
        session = self.open()
        self.assertTrue(session.details["remoteUSB"])
        self.assertTrue(wait_for(lambda: "RETURN_INIT, result = 0" in self.host.log()))
        link = self.open_channel(session)
        self.assertEqual(self.ask(link, "usbAttach")[0]["errorCode"], 0)
        self.assertEqual(recv_record(link)[1], device_data("dev1", 7, b"hello"))
        for size in (0, 100000):
            data = device_data("dev1", 9, bytes(size))
            self.assertEqual(self.ask(link, "usbData", data),
                             ({"request": "usbData", "hardwareID": "dev1"}, data))
        self.scene.cloud.backend.permission = "10"
        onlooker = self.open()  # may not control this computer by a keyboard of his own either
        answer, _ = self.ask(self.open_channel(onlooker), "usbAttach", device="keyboard")
        self.assertEqual(answer["errorCode"], -1)
        pid, = (path.name for path in pathlib.Path("/proc").glob("[0-9]*")
                if str(program).encode() in (path / "cmdline").read_bytes())
        os.kill(int(pid), signal.SIGKILL)
        self.assertEqual(recv_record(link)[0], {"request": "usbDetach", "hardwareID": "dev1"})
        self.assertEqual(self.ask(link, "usbAttach")[0]["errorCode"], 0)  # by a new one
        session.end()


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2, warnings="ignore")
