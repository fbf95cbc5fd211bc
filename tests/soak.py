"""Wears a service out, and tells whether it is as it was before.

Usage: soak.py PROGRAM_DIR BUILD_DIR [--sessions N] [--seconds S] [--dropped N]
       [--faults] [--sanitized]
"""

import argparse
import pathlib
import random
import shutil
import subprocess
import sys
import time
from collections import Counter
from concurrent.futures import ThreadPoolExecutor

from machine import Desktop, enter_namespaces, wait_for
from scene import CLOCK, Scene

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from files import FileChannel, recv_line, send_line  # noqa: E402
from sharing import CAPABILITIES, FEATURES  # noqa: E402
from viewer import AUDIO, SHARING, Viewer  # noqa: E402

REST = 15  # seconds until a session's last thread has ended
WARM_UP = 10  # sessions after which all caches are filled
MEMORY_SLACK = 4096  # kB that an allocator may keep back
CHAT = 27  # the message that asks for admission to a chat
CHAT_WINDOW = pathlib.Path(__file__).parent / "peers/chat_window.py"


def visit(scene, quic=None):
    session = Viewer(scene.cloud.relay).open(FEATURES, CAPABILITIES, quic)
    if session.result != 0:
        raise SystemExit(f"refused: {session.result}")
    session.frame()
    session.click(*CLOCK)
    return session


def exchange(scene, session):
    """A text is copied on each side, and pasted on the other."""
    wait_for(lambda: session.clipboard_on)
    session.copy("from the viewer")
    if not wait_for(lambda: scene.desktop.paste() == "from the viewer"):
        raise TimeoutError("the viewer's text does not reach the desktop")
    scene.desktop.copy("from the desktop")
    session.paste()


def exchange_files(scene, session):
    """A file is sent into the user's home, and fetched again."""
    path, content = scene.desktop.home / "sent", random.randbytes(300_000)
    channel = FileChannel(scene.cloud.relay, session.link, session.details["sessionKey"])
    if not wait_for(lambda: channel.upload(str(path), content) is None):
        raise TimeoutError("the viewer's file does not arrive")
    if channel.download(str(path)) != content:
        raise ValueError("a file comes back changed")
    path.unlink()
    channel.close()


def chat(scene):
    """A viewer's line is answered by the window, which then closes."""
    window = scene.desktop.spawn("/usr/bin/python3", shutil.copyfile(
        CHAT_WINDOW, scene.desktop.home / CHAT_WINDOW.name))
    # The service's end of a connection has the same name as the socket that waits for more.
    wait_for(lambda: pathlib.Path("/proc/net/unix").read_text().count("@QMChat.sock") > 1)
    link, _, _ = Viewer(scene.cloud.relay).open_channel("chat", CHAT, displayName="Bob")
    send_line(link, "hello")
    if recv_line(link) != "HELLO":
        raise ValueError("the chat's answer is another one")
    link.close()
    window.terminate()
    window.wait()


def change_user(scene):
    """The other one of two users takes the desktop."""
    scene.desktop, scene.other_desktop = scene.other_desktop, scene.desktop
    known = len(scene.host.log())
    scene.desktop.activate()
    user = f"user = {scene.desktop.user.pw_name} "
    if not wait_for(lambda: user in scene.host.log()[known:]):
        raise TimeoutError("the service does not notice the new user")


def belongings(scene):
    """Mounts, temporary files and sound modules, each with its number."""
    things = Counter(pathlib.Path(f"/proc/{scene.host.service.pid}/mounts").read_text().splitlines())
    things.update(map(str, pathlib.Path("/run/quillmere-streamer").rglob("*")))
    for desktop in (scene.desktop, scene.other_desktop):
        things.update(map(str, desktop.runtime.glob("quillmere*")))
        modules = desktop.spawn("pactl", "list", "short", "modules", stdout=subprocess.PIPE)
        lines = modules.communicate()[0].decode().splitlines()
        things.update(f"{desktop.user.pw_name}: {line.split(None, 1)[1]}" for line in lines)
    return things


class Wear:
    """What a service uses more than it did when this began."""

    def __init__(self, scene, with_memory):
        self.scene = scene
        self.things = belongings(scene)
        self.host = scene.host
        self.slack = (0, 0, MEMORY_SLACK if with_memory else float("inf"))
        self.before = self.host.usage()

    def grown(self):
        now = self.host.usage()
        return [f"{name} {old} -> {new}" for name, old, new, slack in
                zip(("descriptors", "threads", "kB of memory"), self.before, now, self.slack)
                if new > old + slack] + [f"left: {thing}" for thing in
                                         belongings(self.scene) - self.things]

    def judge(self, what):
        # Not looked at again: it has a file open now and then.
        grown = [] if wait_for(lambda: not self.grown(), REST) else self.grown()
        print(f"{what}: descriptors, threads, kB before {self.before}, after {self.host.usage()}",
              flush=True)
        return [f"{what}: {growth}" for growth in grown]


def one_after_the_other(scene, count):
    for number in range(count):
        session = visit(scene, scene.cloud.quic if number % 4 == 0 else None)
        exchange(scene, session)
        exchange_files(scene, session)
        session.end()
        if number % 5 == 4:
            chat(scene)
            change_user(scene)


def one_long(scene, seconds, with_memory):
    """Compares the service within the session, since afterwards all could be well again."""
    session = visit(scene)
    exchange(scene, session)
    begin = time.monotonic()
    pictures, wear = 0, None
    while (now := time.monotonic()) < begin + seconds:
        session.frame()
        session.move(pictures % 1000, 300)
        session.link.drop(AUDIO)
        pictures += 1
        if not wear and now > begin + seconds * 0.2:
            wear = Wear(scene, with_memory)
    grown = wear.judge(f"a session of {seconds} s, {pictures} pictures")
    session.end()
    return grown


def come_and_drop(scene, count, seed):
    """A viewer without manners."""
    chance = random.Random(seed)
    for _ in range(count):
        session = visit(scene, scene.cloud.quic if chance.random() < 0.5 else None)
        session.copy("from a viewer that may be gone when this is pasted")
        scene.desktop.copy("from the desktop")
        for _ in range(chance.randrange(5)):
            session.frame()
            session.type("x")
        if chance.random() < 0.3:
            session.end()
        else:
            session.link.close()


def lose_the_relay(scene):
    """The host returns from every failure of its standing link."""
    relay, pki = scene.cloud.relay, scene.cloud.pki
    for name, fault in {
            "cut": {}, "silent": {"silent": True}, "401": {"status": 401}, "407": {"status": 407},
            "500": {"status": 500}, "garbage": {"body": "garbage"},
            "expired": {"certificate": pki.server(days=-1)},
            "wrong name": {"certificate": pki.server("other.example")}}.items():
        link = relay.take()
        usual = {key: getattr(relay, key) for key in fault}
        for key, value in fault.items():
            setattr(relay, key, value)
        tries = relay.connections
        link.close()
        if not wait_for(lambda: relay.connections > tries, 90):
            raise TimeoutError(f"{name}: the host doesn't try")
        time.sleep(1)
        for key, value in usual.items():
            setattr(relay, key, value)
        visit(scene).end()
        print(f"came back: {name}", flush=True)


def wear_out(scene, options):
    """Returns what is not as it was."""
    with_memory = not options.sanitized
    one_after_the_other(scene, WARM_UP if with_memory else 2)
    time.sleep(REST if with_memory else REST / 3)
    wear, failures = Wear(scene, with_memory), []
    if options.sessions:
        one_after_the_other(scene, options.sessions)
        failures += wear.judge(f"{options.sessions} sessions")
    if options.seconds:
        failures += one_long(scene, options.seconds, with_memory)
    if options.dropped:
        with ThreadPoolExecutor() as pool:
            for viewer in [pool.submit(come_and_drop, scene, options.dropped, seed)
                           for seed in (1, 2)]:
                viewer.result()
        failures += wear.judge(f"2 x {options.dropped} sessions at once, most of them cut off")
    if options.faults:
        lose_the_relay(scene)
        failures += wear.judge("failures of the relay")
    status, seconds = scene.host.stop()
    if status != 0 or seconds > 10:
        failures.append(f"the service ended with {status} after {seconds:.0f} s")
    return failures


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("program_dir")
    parser.add_argument("build_dir")
    parser.add_argument("--sessions", type=int, default=0, help="one after the other")
    parser.add_argument("--seconds", type=int, default=0, help="of one long session")
    parser.add_argument("--dropped", type=int, default=0,
                        help="sessions of each of two viewers at once, most of them cut off")
    parser.add_argument("--faults", action="store_true", help="the relay fails in many ways")
    parser.add_argument("--sanitized", action="store_true",
                        help="the service keeps what it has freed: memory tells nothing")
    options = parser.parse_args()
    with Scene(options.program_dir, options.build_dir) as scene:
        scene.cloud.backend.permission = SHARING
        scene.other_desktop = Desktop("bob", 4712)
        scene.callback(scene.other_desktop.end)
        try:
            failures = wear_out(scene, options)
        except Exception as error:  # the service's own words tell more
            failures = [f"{type(error).__name__}: {error}"]
        if failures:
            print(scene.host.log()[-5000:], (scene.host.dir / "output").read_text()[-20000:])
    raise SystemExit("\n".join(failures) or 0)


if __name__ == "__main__":
    enter_namespaces()
    main()
