"""Pictures of each state of the desktop programs' windows, for people to look at.

Usage: screenshots.py PROGRAM_DIR OUTPUT_DIR
"""

import pathlib
import shutil
import subprocess
import sys
import tempfile
import time

from machine import Desktop, enter_namespaces, start_bus

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from service import (  # noqa: E402
    CHAT_LINE, CODE, CODE_ERROR, UPLOAD, Pipe, Status, screenshot, texts)

PROGRAM_DIR, OUTPUT_DIR = map(pathlib.Path, sys.argv[1:3])
LOOKS = {  # settings of the user's desktop, and the scale of his screen
    "light": ("gtk-theme-name=Adwaita", 1),
    "dark": ("gtk-theme-name=Adwaita-dark\ngtk-application-prefer-dark-theme=1", 1),
    "double": ("gtk-theme-name=Adwaita", 2),
    "large-text": ("gtk-theme-name=Adwaita\ngtk-font-name=DejaVu Sans 13", 1)}
LONG_NAME = "Annabella Featherstonehaugh-Cholmondeley (Support Team North-West)"


class Pictures:
    """One look of one desktop."""

    def __init__(self, look, place):
        self.look = look
        settings, scale = LOOKS[look]
        self.desktop = Desktop("ann", 4711, size=(900 * scale, 760 * scale))
        uid = self.desktop.user.pw_uid
        config = self.desktop.home / ".config/gtk-3.0"
        config.mkdir(parents=True)
        (config / "settings.ini").write_text(f"[Settings]\n{settings}\n")
        shutil.chown(self.desktop.home / ".config", uid)
        start_bus(self.desktop.processes, self.desktop.runtime / "bus", "session", user=uid)
        self.desktop.environment |= {
            "DBUS_SESSION_BUS_ADDRESS": f"unix:path={self.desktop.runtime}/bus",
            "GDK_SCALE": str(scale), "NO_AT_BRIDGE": "1"}
        self.desktop.spawn("openbox")
        self.status = Status(self.desktop)
        self.place = place / look
        shutil.copytree(PROGRAM_DIR, self.place)
        (self.place / "config").mkdir(exist_ok=True)
        subprocess.run(["chown", "-R", f"{uid}", self.place], check=True)

    def take(self, name):
        time.sleep(0.7)  # until the window is drawn
        screenshot(self.desktop, OUTPUT_DIR / f"{name}-{self.look}.png")

    def key(self, *keys):
        self.desktop.spawn("xdotool", "key", "--delay", "80", *keys).wait()

    def on_demand(self, gateway):
        settings = "CloudServerID=245\n" if gateway else "CloudVersion=3.8.2.0\n"
        (self.place / "config/global.conf").write_text("[DEFAULT]\n" + settings)
        pipe = Pipe.on_demand(self.place, "QMFeatureKIV.sock")
        window = self.desktop.spawn(self.place / "QMStreamerKIV")
        pipe.accept(hello=True)
        if gateway:
            self.take("gateway-address")
        else:
            self.states(pipe)
        window.terminate()
        window.wait()
        pipe.close()

    def states(self, pipe):
        self.take("connecting")
        self.status.set(BackendConnected="true", RelayConnected="true")
        pipe.send(CODE, b"123456789")
        self.take("ready")
        self.status.set(RemoteSessionClients=f"['{LONG_NAME}']", RemoteSessionIds="[int64 7]")
        self.take("accessed")
        self.status.set(RemoteSessionClients="['Ann', 'Bob']", RemoteSessionIds="[int64 7, 8]")
        self.take("accessed-by-two")
        self.status.set(RemoteSessionClients="@as []", RemoteSessionIds="@ax []")
        pipe.send(CODE_ERROR, b"This computer has no right to on-demand support any more. "
                              b"Please ask your administrator.")
        self.take("refused")
        self.key("F10", "Down")
        self.take("menu")
        self.key("Down", "Return")
        self.take("about")
        self.key("Escape", "F10", "Down", "Return")
        self.take("debug-logs")
        self.key("Return")
        pipe.recv()
        pipe.send(UPLOAD, b"7f3a-2291-88", 200)
        self.take("debug-logs-sent")
        pipe.send(UPLOAD, b"", 500)
        self.take("debug-logs-failed")

    def chat(self):
        pipe = Pipe("QMChatKIV.sock")
        window = self.desktop.spawn(self.place / "QMChat", "-s", "QMChatKIV.sock")
        pipe.accept()
        self.status.set(ChatSessionId="'17'", RemoteSessionIds="[int64 5, 6, 7, 8]")
        pipe.send(CHAT_LINE, texts("17", LONG_NAME, "Good morning! Is this a good moment?"))
        time.sleep(0.5)
        self.desktop.spawn("xdotool", "type", "Yes, please go ahead. The printer is stuck.").wait()
        self.key("Return")
        pipe.send(CHAT_LINE, texts("17", LONG_NAME, "I'll have a look. " + "word " * 40))
        self.take("chat")
        self.status.set(ChatSessionId="''")
        self.take("chat-closed")
        self.key("alt+F4")
        self.take("chat-confirm")
        self.key("Return")
        for number, name in ((5, "Ann"), (6, "Bob"), (7, "Cleo"), (8, "Dan")):
            pipe.send(CHAT_LINE, texts(str(number), name, "Hello from " + name), 1)
        self.take("chat-of-four")
        window.terminate()
        window.wait()
        pipe.close()


def main():
    OUTPUT_DIR.mkdir(parents=True, exist_ok=True)
    place = pathlib.Path(tempfile.mkdtemp(prefix="windows-"))
    place.chmod(0o755)
    try:
        for look in LOOKS:
            pictures = Pictures(look, place)
            pictures.on_demand(gateway=False)
            pictures.on_demand(gateway=True)
            pictures.chat()
            pictures.desktop.end()
    finally:
        shutil.rmtree(place)
    print(f"Look at {OUTPUT_DIR}")


if __name__ == "__main__":
    enter_namespaces()
    main()
