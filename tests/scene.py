"""A desktop that somebody uses, a cloud, and the service between them, for the session tests."""

import contextlib
import pathlib
import shutil
import tempfile

from host import Cloud, Host
from machine import SYSTEM_BUS, Desktop, Processes, start_bus

CLOCK = (640, 80)  # place of the clock window
TERMINAL = (300, 200)  # a point in the terminal, whose lines go to `typed`


class Scene(contextlib.ExitStack):
    """`program_dir` is an installation, `build_dir` has the test programs."""

    def __init__(self, program_dir, build_dir, on_demand=False):
        super().__init__()
        place = pathlib.Path(tempfile.mkdtemp(prefix="scene-"))
        self.callback(shutil.rmtree, place, ignore_errors=True)
        place.chmod(0o755)  # the desktop's user runs programs of the installation
        tests = pathlib.Path(build_dir) / "tests"

        processes = Processes()
        self.callback(processes.end)
        start_bus(processes, SYSTEM_BUS)
        self.desktop = Desktop("ann", 4711)
        self.callback(self.desktop.end)
        self.typed = self.desktop.home / "typed"
        self.desktop.spawn("xterm", "-geometry", "72x24+60+80", "-e", "sh", "-c", "cat > typed")
        self.desktop.spawn(shutil.copy(tests / "clock_window", self.desktop.home), *CLOCK)
        self.desktop.activate()

        self.cloud = Cloud(place, tests / "quic_peer")
        self.callback(self.cloud.end)
        self.host = Host(program_dir, place / "program", self.cloud,
                         user=self.desktop if on_demand else None)
        self.callback(self.host.end)
        self.start()

    def start(self):
        """Starts the service and waits until viewers can come."""
        logins = self.cloud.backend.count("POST /service")
        self.host.start()
        self.cloud.backend.wait_for("POST /service", logins + 1)
