"""Remote sessions from the viewer's side, on a whole machine with a desktop and a cloud.

Usage: session_test.py PROGRAM_DIR BUILD_DIR [unittest arguments]
"""

import json
import os
import pathlib
import shutil
import signal
import struct
import subprocess
import sys
import threading
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

from machine import SYSTEM_BUS, Desktop, enter_namespaces, hanging_disk, wait_for
from scene import CLOCK, TERMINAL, Scene

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
import screencast  # noqa: E402
from backend import SILENT  # noqa: E402
from recording import Recording  # noqa: E402
from relay import LinkClosed  # noqa: E402
import voice  # noqa: E402
from viewer import (  # noqa: E402
    CLIPBOARD, COMMANDS, DATA_CHANNEL, MIC, SHARING, UNICODE_KEYS, VIDEO, Link, Session, Viewer)

PROGRAM_DIR, BUILD_DIR = map(pathlib.Path, sys.argv[1:3])

ENTER = (0x0D, 0x1C)
ADMITTED, REFUSED, REFUSED_BY_USER, WRONG_ACCOUNT = 0, 1, 9, 12
TIME_IS_UP, BY_BACKEND = 1, 3  # reasons to end a session
REQUEST, LOCK_INPUT = 23, 7  # a command, and what it asks for
MICROPHONE = 27  # the command, and its states
MICROPHONE_TAKEN, MICROPHONE_OFFERED, MICROPHONE_WANTED, MICROPHONE_READY = range(4)


class SessionTest:
    """One machine for the tests of an edition."""

    on_demand = False

    @classmethod
    def setUpClass(cls):
        cls.scene = cls.enterClassContext(Scene(PROGRAM_DIR, BUILD_DIR, cls.on_demand))
        cls.host, cls.cloud = cls.scene.host, cls.scene.cloud

    @classmethod
    def tearDownClass(cls):
        shutil.copytree(cls.host.dir / "log", BUILD_DIR / f"Testing/{cls.__name__}",
                        dirs_exist_ok=True)

    def viewer(self, name="viewer"):
        return Viewer(self.cloud.relay, name=name)

    def open(self, name="viewer", **options):
        session = self.viewer(name).open(**options)
        self.assertEqual(session.result, ADMITTED)
        self.addCleanup(session.link.close)
        return session

    def permit(self, permission):
        """What the back end lets the sessions of this test do."""
        self.addCleanup(setattr, self.cloud.backend, "permission", self.cloud.backend.permission)
        self.cloud.backend.permission = permission

    def see(self, session):
        """The viewer sees the desktop as it is now."""
        recording = Recording(session)
        recording.take(0)
        self.assertLess(recording.delays(*CLOCK)[0], 5000)
        return recording

    def type(self, session, text):
        """The viewer's keys reach the program under its pointer."""
        session.click(*TERMINAL)
        session.type(text)
        session.press(*ENTER)
        self.assertTrue(wait_for(lambda: text in self.scene.typed.read_text().split()),
                        f"{text} in {self.scene.typed.read_text()}")

    def end(self, *sessions):
        for session in sessions:
            session.end()

    def test_every_road(self):
        for road, quic, web_socket in (("TLS", None, False), ("WebSocket", None, True),
                                       ("QUIC", self.cloud.quic, False), ("again", None, False)):
            with self.subTest(road):
                self.cloud.backend.web_socket = web_socket
                session = self.open(quic=quic)
                recording = self.see(session)
                self.type(session, road)
                self.assertTrue(wait_for(lambda: recording.packets), "silence")
                session.end()
        self.cloud.backend.web_socket = False

    def test_two_viewers_until_the_back_end_ends_one(self):
        with ThreadPoolExecutor() as pool:
            first, second = pool.map(self.open, ("one", "two"))
        for session in (first, second):
            self.see(session)
            self.type(session, session.viewer.name)
            self.assertTrue(wait_for(lambda s=session: s.session_id))
        policy = self.cloud.backend.answers["PUT /policy"]
        self.cloud.backend.answers["PUT /policy"] = {
            **policy, "commands": {"disconn_sessions": str(first.session_id)}}
        self.notify({"cmd": "update_policy"})
        self.assertTrue(first.link.wait_closed())
        self.cloud.backend.answers["PUT /policy"] = policy
        self.assertTrue(wait_for(lambda: first.reason == BY_BACKEND), first.reason)
        second.frame()
        second.end()

    def test_the_clipboard_in_both_directions(self):
        self.permit(SHARING)
        session = self.open(features=COMMANDS | DATA_CHANNEL | CLIPBOARD)
        self.assertTrue(wait_for(lambda: session.clipboard_on))
        for text in ("Grüße", "x" * 100000):
            session.copy(text)
            self.assertTrue(wait_for(lambda t=text: self.scene.desktop.paste() == t))
        for text in ("from the desktop", "y" * 100000):
            self.scene.desktop.copy(text)
            # It may come twice: the host looks a moment after each change.
            self.assertTrue(wait_for(lambda t=text: session.paste() == t))
        session.copy("gone with its viewer")
        self.assertTrue(wait_for(lambda: self.scene.desktop.paste().startswith("gone")))
        session.end()
        self.assertTrue(wait_for(lambda: not self.scene.desktop.paste()))

        self.scene.desktop.copy("mine")
        session = self.open(features=COMMANDS | DATA_CHANNEL | CLIPBOARD)
        self.assertTrue(wait_for(lambda: session.clipboard_on))
        session.link.close()
        self.assertEqual(self.scene.desktop.paste(), "mine")

    def notify(self, notification):
        """The back end's word to the host, on the link that waits for a viewer."""
        text = json.dumps(notification).encode()
        link = self.cloud.relay.take("command")
        link.send(struct.pack("<BxH5xB", 1, len(text), 10) + text)
        with self.cloud.relay.changed:
            self.cloud.relay.links.append(link)

    def test_refuses_who_cannot_prove_himself(self):
        stranger = Viewer(self.cloud.relay, token="GUESS")
        with self.assertRaises((LinkClosed, TimeoutError)):
            stranger.request_channel()
        key, link = self.viewer().reach()
        session = Session(link, stranger, key, COMMANDS)
        session.admit()
        self.assertEqual(session.result, REFUSED)
        session.viewer = self.viewer()
        session.admit()
        self.assertEqual(session.result, ADMITTED)
        session.end()

    def test_viewers_vanish_at_each_step(self):
        """And nobody else notices."""
        def at_the_request(viewer):
            Link(self.cloud.relay.take("command")).close()

        def before_the_channel(viewer):
            viewer.request_channel()
            self.cloud.relay.take("remote").close()

        def before_admission(viewer):
            viewer.reach()[1].close()

        def in_admission(viewer):
            link = viewer.reach()[1]
            link.send_message(13, b"x")
            link.close()

        def admitted(viewer):
            viewer.open().link.close()

        def before_a_picture(viewer):
            session = viewer.open()
            session.link.send(VIDEO, struct.pack("<I", 0x12340000))
            session.link.close()

        def by_quic(viewer):
            session = viewer.open(quic=self.cloud.quic)
            session.frame()
            session.link.close()

        watching = self.open("witness")
        self.see(watching)
        for vanish in (before_the_channel, before_admission, in_admission, admitted,
                       before_a_picture, by_quic, at_the_request):
            with self.subTest(vanish.__name__):
                vanish(self.viewer("ghost"))
                watching.frame()
        self.type(watching, "witness")
        last = self.open("last")
        self.see(last)
        self.end(last, watching)

    def test_hanging_back_end_holds_nobody_up(self):
        backend = self.cloud.backend
        usual = backend.answers["POST /session"]
        watching = self.open("witness")
        self.see(watching)
        self.assertTrue(wait_for(lambda: watching.session_id))  # its start has been reported
        backend.answers["POST /session"] = SILENT
        late = self.open("late")  # its start is reported now, and its end
        self.see(late)
        begin = time.monotonic()
        late.end()
        self.assertLess(time.monotonic() - begin, 5)
        watching.frame()
        backend.answers["POST /session"] = usual
        self.type(watching, "patient")
        watching.end()

    def test_viewers_control_nothing_before_the_back_end_permits_it(self):
        backend = self.cloud.backend
        self.addCleanup(backend.answers.update, {"POST /session": backend.session_answer})
        for permission, allowed in ("1", False), ("80", True):
            self.permit(permission)
            answered = threading.Event()
            backend.answers["POST /session"] = lambda request, answered=answered: (
                answered.wait(20), backend.session_answer(request))[1]
            reports = backend.count("POST /session")
            session = self.open(capabilities={"uuid": "v1"})
            word = "early" + permission
            session.click(*TERMINAL)
            session.type(word)
            session.press(*ENTER)
            session.command(REQUEST, LOCK_INPUT, 1)
            backend.wait_for("POST /session", reports + 1, timeout=5)
            time.sleep(2)
            self.assertNotIn(word, self.scene.typed.read_text())
            self.assertNotIn("LockKBMS=1", self.settings())
            answered.set()
            if allowed:
                self.assertTrue(wait_for(lambda w=word: w in self.scene.typed.read_text()))
                self.assertTrue(wait_for(lambda: "LockKBMS=1" in self.settings()))
                session.command(REQUEST, LOCK_INPUT, 0)
                self.assertTrue(wait_for(lambda: "LockKBMS=1" not in self.settings()))
            self.assertTrue(wait_for(lambda s=session: s.session_id))
            session.end()
        self.assertNotIn("early1", self.scene.typed.read_text())

    def settings(self):
        return (self.host.dir / "config/global.conf").read_text()

    def test_items_arrive(self):
        session = self.open(features=UNICODE_KEYS | COMMANDS | DATA_CHANNEL)
        items = dict(session.take_item() for _ in range(2))
        self.assertTrue(all(items.values()), items)
        self.see(session)
        session.end()

    def test_ends_in_mid_session(self):
        sessions = [self.open("one"), self.open("two", quic=self.cloud.quic)]
        for session in sessions:
            self.see(session)
        status, seconds = self.host.stop()
        self.assertEqual(status, 0, (self.host.dir / "output").read_text()[-5000:])
        self.assertLess(seconds, 10)
        for session in sessions:
            self.assertTrue(session.link.wait_closed())
        self.scene.start()


class Daemon(SessionTest, unittest.TestCase):
    def configure(self, **settings):
        self.host.stop()
        self.host.set(**settings)
        self.scene.start()

    def test_the_user_is_asked(self):
        program = self.host.dir / "QMStreamer"
        source = pathlib.Path(__file__).parent / "peers/desktop_program.py"
        program.write_text(f"#!/usr/bin/python3\n{source.read_text()}")
        program.chmod(0o755)
        self.configure(ReqPermission=2)
        self.addCleanup(self.configure, ReqPermission=0)
        for answer, result in (("reject", REFUSED_BY_USER), ("accept", ADMITTED)):
            (self.host.dir / "answer").write_text(answer)
            session = self.viewer().open()
            self.assertEqual(session.result, result, answer)
            session.link.close()

    def test_nobody_can_be_asked_at_the_login_screen(self):
        self.addCleanup(self.configure, ReqPermission=0)
        login_screen = Desktop("door", 4712)
        self.addCleanup(login_screen.end)
        self.addCleanup(self.scene.desktop.activate)
        login_screen.activate(session_class="greeter")
        for setting, result in ((2, REFUSED_BY_USER), (3, ADMITTED)):
            self.configure(ReqPermission=setting)
            session = self.viewer().open()
            self.assertEqual(session.result, result, setting)
            session.link.close()
        self.assertIn("automatically due to on greeter", self.host.log())

    def test_touches_no_file_that_the_user_links_to(self):
        secret = self.host.dir / "secret"
        secret.write_text("of root")
        secret.chmod(0o600)
        cookie = self.scene.desktop.home / ".config/pulse/cookie"
        usual = cookie.rename(cookie.with_suffix(".usual"))
        self.addCleanup(usual.rename, cookie)
        cookie.symlink_to(secret)
        self.open().end()
        self.assertEqual(secret.read_text(), "of root")

    def test_wayland_desktop(self):
        tools = self.host.dir / "tools"
        tools.mkdir()
        screencast.install(self.host.dir, tools)
        path = self.host.environment["PATH"]
        self.host.environment["PATH"] = f"{tools}:{path}"
        self.addCleanup(self.configure)
        self.addCleanup(self.host.environment.update, PATH=path)
        self.addCleanup(self.scene.desktop.activate)
        self.scene.desktop.environment["XDG_CURRENT_DESKTOP"] = "GNOME"
        self.scene.desktop.register()
        self.scene.desktop.activate(kind="wayland")
        self.configure()
        session = self.open()
        recording = self.see(session)
        self.type(session, "wayland")
        first = screencast.pid()
        os.killpg(first, signal.SIGKILL)
        self.assertTrue(wait_for(lambda: screencast.pid() != first, 20), "no new program")

        def is_fresh():
            recording.take(0)
            return recording.delays(*CLOCK)[-1] < 1000
        self.assertTrue(wait_for(is_fresh, 20), "the picture stands still")
        os.killpg(screencast.pid(), signal.SIGSTOP)
        session.frame()
        self.type(session, "hanging")
        session.end()
        # Beside a session that is still ending the viewer would get the program that hangs.
        self.assertTrue(wait_for(lambda: not screencast.FRAMES.exists()))
        session = self.open()
        recording = self.see(session)
        # A locked screen of GNOME may not be filmed: the next one waits until it is open.
        locked = tools / "loginctl"
        locked.write_text("#!/bin/sh\necho LockedHint=yes\n")
        locked.chmod(0o755)
        last = screencast.pid()
        os.killpg(last, signal.SIGKILL)
        self.assertFalse(wait_for(lambda: screencast.pid() != last, 8))
        locked.unlink()
        for _ in range(3):  # and no more
            self.assertTrue(wait_for(lambda: screencast.pid() != last and is_fresh(), 20))
            last = screencast.pid()
            os.killpg(last, signal.SIGKILL)
        self.assertTrue(wait_for(lambda: session.reason == TIME_IS_UP), session.reason)
        self.assertTrue(session.link.wait_closed())

        # The viewer's resolution comes and goes, also when nobody was there at its end.
        for arguments in (("--newmode", "small", *"40 800 840 968 1056 600 601 605 628".split()),
                          ("--addmode", "screen", "small")):
            self.scene.desktop.spawn("xrandr", *arguments).wait()
        resolutions = self.scene.desktop.runtime / "resolutions"

        def told():
            return resolutions.read_text().split("\n")[:-1] if resolutions.exists() else []
        # Beside another session the viewer would get the resolution that is there.
        self.assertTrue(wait_for(lambda: not screencast.FRAMES.exists()))
        self.open(size=(800, 600))
        self.assertTrue(wait_for(lambda: told() == ["800 600"]), told())
        self.host.service.kill()
        self.host.service.wait()
        self.scene.start()
        self.assertTrue(wait_for(lambda: told()[1:] == ["1280 720"], 20), told())
        session = self.open(size=(800, 600))
        self.assertTrue(wait_for(lambda: told()[2:] == ["800 600"]), told())
        session.end()
        self.assertTrue(wait_for(lambda: told()[3:] == ["1280 720"]), told())

    def test_accounts_of_the_computer(self):
        self.configure(ReqPassword=24)
        self.addCleanup(self.configure, ReqPassword=16)
        for password, result in (("wrong", WRONG_ACCOUNT), (Desktop.PASSWORD, ADMITTED)):
            session = self.viewer().open(capabilities={
                "ackWithJson": True, "osAcct": "ann", "osPwd": password})
            self.assertEqual(session.result, result)
            session.link.close()
        self.assertNotIn(Desktop.PASSWORD, self.host.log() + self.host.log("qms"))

    def test_the_viewers_voice_is_recorded(self):
        self.permit("21")
        session = self.open()
        other = self.open("other")
        self.assertTrue(wait_for(lambda: session.microphone == other.microphone == MICROPHONE_OFFERED))
        session.command(MICROPHONE, MICROPHONE_WANTED)
        self.assertEqual(session.link.recv(MIC, 8), bytes.fromhex("0000bb80001003c0"))
        self.assertTrue(wait_for(lambda: session.microphone == MICROPHONE_READY))
        self.assertTrue(wait_for(lambda: other.microphone == MICROPHONE_TAKEN))

        recorder = self.scene.desktop.spawn("parec", "--format=s16le", "--rate=48000",
                                            "--channels=1", "voice")
        begin = time.monotonic()
        for number, packet in enumerate(voice.packets(150)):
            time.sleep(max(0, begin + number * 0.02 - time.monotonic()))
            session.link.send(MIC, packet)
        recorder.terminate()
        recorder.wait()
        recording = (self.scene.desktop.home / "voice").read_bytes()
        self.assertGreater(voice.unbroken_seconds(recording), 2)

        # Another user's desktop has a microphone of its own, and this one's is taken away.
        source = self.scene.desktop.runtime / "quillmere-pipe-source.in"
        self.assertTrue(source.exists())
        bob = Desktop("bob", 4713)
        self.addCleanup(bob.end)
        self.addCleanup(self.scene.desktop.activate)
        bob.activate()
        self.assertTrue(wait_for(lambda: session.microphone == MICROPHONE_OFFERED))
        self.assertFalse(source.exists())
        sources = self.scene.desktop.spawn("pactl", "list", "short", "sources",
                                           stdout=subprocess.PIPE).communicate()[0]
        self.assertNotIn(b"Quillmere", sources)
        # Both viewers ask at once, before that user's sound server is up.
        self.assertTrue(wait_for(lambda: other.microphone == MICROPHONE_OFFERED))
        server = bob.runtime / "pulse/native"
        server.rename(server.with_name("later"))
        for viewer in (session, other):
            viewer.command(MICROPHONE, MICROPHONE_WANTED)
        time.sleep(0.5)
        server.with_name("later").rename(server)
        self.assertTrue(wait_for(lambda: {session.microphone, other.microphone} ==
                                 {MICROPHONE_READY, MICROPHONE_TAKEN}))
        first, second = session, other
        if other.microphone == MICROPHONE_READY:
            first, second = other, session
        source = bob.runtime / source.name
        self.assertTrue(source.exists())

        # A new sound server knows nothing of it.
        time.sleep(0.5)  # the host has looked at the former one for the last time
        bob.sound.kill()
        bob.sound.wait()
        server.unlink()
        bob.start_sound()
        self.assertEqual(second.microphone, MICROPHONE_TAKEN)
        first.end()
        self.assertTrue(wait_for(lambda: second.microphone == MICROPHONE_OFFERED))
        self.assertFalse(source.exists())
        second.end()

    def test_a_user_who_names_anothers_sound_server_does_not_reach_it(self):
        ann = self.scene.desktop
        place = ann.runtime / "lax"  # this server, as PipeWire, asks nobody who he is
        ann.spawn("mkdir", "-p", place / "pulse").wait()
        ann.spawn("pactl", "load-module", "module-native-protocol-unix", "auth-anonymous=1",
                  f"socket={place}/pulse/native").wait()
        self.assertTrue(wait_for((place / "pulse/native").exists))
        mallory = Desktop("mallory", 4715)
        self.addCleanup(mallory.end)
        self.addCleanup(ann.activate)
        bus = mallory.runtime / "bus"  # open to everybody, and no sound server at all
        (bus / "pulse").mkdir(parents=True)
        (bus / "pulse/native").symlink_to(SYSTEM_BUS)
        for count, folder in enumerate((place, bus), 1):
            mallory.environment["XDG_RUNTIME_DIR"] = str(folder)
            mallory.register()
            mallory.activate()
            server = f"PULSE_SERVER = unix:{folder}/pulse/native, exists = "
            self.assertTrue(wait_for(lambda s=server: s in self.host.log("qms"), 20))
            self.assertNotIn(server + "true", self.host.log("qms"))
            ann.activate()
            self.assertTrue(wait_for(
                lambda c=count: self.host.log().count("UID changed from 4715 to") == c))

    def test_a_home_that_hangs_at_the_login_hides_no_desktop(self):
        def log_in(desktop):
            news = f"to {desktop.user.pw_uid}, seat"
            before = self.host.log().count(news)
            desktop.activate()
            self.assertTrue(wait_for(lambda: self.host.log().count(news) > before))
        bob = Desktop("bob", 4713)
        self.addCleanup(bob.end)
        log_in(bob)
        with hanging_disk(self.scene.desktop.home):
            log_in(self.scene.desktop)
            session = self.open()
            self.see(session)
            session.end()

    def test_a_desktop_that_takes_long_to_start_is_found(self):
        eve = Desktop("eve", 4714)
        self.addCleanup(eve.end)
        self.addCleanup(self.scene.desktop.activate)
        programs = next(pathlib.Path("/sys/fs/cgroup").rglob("session-c4714.scope/cgroup.procs"))
        later = programs.rename(programs.with_name("later"))
        eve.activate()
        time.sleep(33)  # by itself the service searches during 30 s
        later.rename(programs)
        self.assertTrue(wait_for(lambda: self.viewer().open().result == ADMITTED, 20))

    def test_an_absent_user_gets_his_sound_back(self):
        def is_mute():
            return "Quillmere" in self.scene.desktop.spawn(
                "pactl", "list", "short", "sinks", stdout=subprocess.PIPE).communicate()[0].decode()
        self.addCleanup(self.configure, MuteServerAudio=0)
        self.configure(MuteServerAudio=1)
        self.open()
        self.assertTrue(wait_for(is_mute))
        self.host.service.kill()
        self.host.service.wait()
        eve = Desktop("eve", 4714)
        self.addCleanup(eve.end)
        self.addCleanup(self.scene.desktop.activate)
        eve.activate()
        self.scene.start()
        self.assertTrue(is_mute())
        self.scene.desktop.activate()
        self.assertTrue(wait_for(lambda: not is_mute()))


class OnDemandEdition(SessionTest, unittest.TestCase):
    on_demand = True


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[2:], verbosity=2, warnings="ignore")
