"""A file manager on a desktop, whose user copies and pastes with the keyboard."""

import os
import time

from machine import start_bus, wait_for

PLACE = (20, 300)
EMPTY = ("500", "600")  # a point in the window where no file is shown


def make_folder(desktop, name, files=()):
    """A folder in the user's home."""
    folder = desktop.home / name
    folder.mkdir()
    for file, content in dict(files).items():
        (folder / file).write_bytes(content)
    for path in (folder, *folder.iterdir()):
        os.chown(path, desktop.user.pw_uid, desktop.user.pw_uid)
    return folder


class FileWindow:
    def __init__(self, desktop, manager, folder):
        self.desktop = desktop
        # The usual bus would first start services of whatever desktop this computer has.
        bus, uid = desktop.runtime / f"{folder.name}-bus", desktop.user.pw_uid
        start_bus(desktop.processes, bus, "session", user=uid, group=uid)
        self.program = desktop.spawn("env", f"DBUS_SESSION_BUS_ADDRESS=unix:path={bus}", manager,
                                     folder)
        if not wait_for(lambda: self._do("search", "--onlyvisible", "--name", folder.name,
                                         "windowfocus", "windowsize", 600, 400,
                                         "windowmove", *PLACE), 20):
            raise TimeoutError(f"{manager} shows no window")
        time.sleep(1)  # until it has read the folder, which nothing tells

    def _do(self, *words):
        return self.desktop.spawn("xdotool", *words).wait(20) == 0

    def paste(self):
        self._do("mousemove", *EMPTY, "click", 1, "sleep", 0.2, "key", "ctrl+v")

    def copy_until(self, noticed):
        """Copies all files. The program may be busy with its window at first."""
        for _ in range(5):
            self._do("mousemove", *EMPTY, "click", 1, "sleep", 0.2, "key", "ctrl+a", "sleep", 0.2,
                     "key", "ctrl+c")
            if result := wait_for(noticed, 3):
                return result
        raise TimeoutError("nobody noticed that files were copied")

    def select_all(self):
        self._do("key", "ctrl+a")

    def close(self):
        self.program.terminate()
