"""The service as a whole, seen from outside: its sockets, its bus name, the programs it
starts, and how it ends. Usage: service_test.py PROGRAM_DIR [unittest arguments]

Runs in namespaces of its own, with a private bus and the files in which systemd-logind
would describe the sessions.
"""

import hashlib
import os
import pathlib
import random
import re
import shutil
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest

from machine import (
    SYSTEM_BUS, Processes, enter_namespaces, hanging_disk, log_in, start_bus, wait_for)

PROGRAM_DIR = pathlib.Path(sys.argv[1]).resolve()
USER, OTHER_USER = 5, 7  # games and lp: accounts that every system has

HELLO, REQUEST, MESSAGE = 0x69515A52, 0x6F534533, 0x69515A50
DAEMON = ["com.quillmere.streamer.Daemon", "/com/quillmere/streamer/Daemon"]


def connect(name, uid=0, groups=()):
    """A connection made by a process of that user, which the kernel remembers."""
    sock = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
    sock.settimeout(10)
    if uid == 0 and not groups:
        sock.connect("\0" + name)
        return sock
    pid = os.fork()
    if pid == 0:
        os.setgroups(list(groups))
        os.setgid(60000)
        os.setuid(uid)
        try:
            sock.connect("\0" + name)
            os._exit(0)
        except OSError:
            os._exit(1)
    os.waitpid(pid, 0)
    return sock


def listening(*names):
    accepts = "00010000"  # the flag of a socket that listens
    sockets = [line.split() for line in open("/proc/net/unix")]
    return {f"@{name}" for name in names} <= {
        words[-1] for words in sockets if words[3] == accepts}


def is_closed(sock):
    try:
        return sock.recv(1) == b""
    except ConnectionResetError:
        return True


def is_running(name):
    # A process that has ended but was not waited for has no command line.
    return any(path.read_text().split("\0")[0] == name
               for path in pathlib.Path("/proc").glob("[0-9]*/cmdline"))


def request(kind, **who):
    sock = connect("QMFeature.sock", **who)
    sock.sendall(struct.pack("<II", REQUEST, kind))
    return sock


def hello(name=b"somebody", **who):
    sock = connect("QMFeature.sock", **who)
    sock.sendall(struct.pack("<II", HELLO, len(name)) + name)
    return sock


def message(kind, cmd_id=0, data=b""):
    return struct.pack("<IIII", MESSAGE, kind, cmd_id & 0xFFFFFFFF, len(data)) + data


def receive_message(sock):
    _, kind, cmd_id, size = struct.unpack("<IIII", sock.recv(16, socket.MSG_WAITALL))
    return kind, cmd_id, sock.recv(size, socket.MSG_WAITALL) if size else b""


class ServiceTest(unittest.TestCase):
    """One installation and one bus for each test."""

    def setUp(self):
        self.processes = Processes()
        self.dir = pathlib.Path(tempfile.mkdtemp(prefix="service_test"))
        self.addCleanup(shutil.rmtree, self.dir)
        self.addCleanup(self.end_processes)
        for place in ("/run/systemd", "/sys/fs/cgroup/user.slice"):
            shutil.rmtree(place, ignore_errors=True)
        for name in ("QMFeature", "libcelt0.so.0"):
            shutil.copy(PROGRAM_DIR / name, self.dir)
        (self.dir / "config").mkdir()
        (self.dir / "config/global.conf").write_text("[DEFAULT]\nLogLevel=1\n")

        self.bus = start_bus(self.processes, SYSTEM_BUS)

    def end_processes(self):
        for process in self.processes.running:
            process.kill()
        self.processes.end()
        pathlib.Path(SYSTEM_BUS).unlink(missing_ok=True)

    def spawn(self, *command, **options):
        return self.processes.spawn(*command, **options)

    def start(self, **environment):
        service = self.spawn(str(self.dir / "QMFeature"), env={**os.environ, **environment})
        self.assertTrue(wait_for(lambda: listening(
            "QMFeature.sock", "QMAgent.sock", "QMChat.sock")), self.log())
        return service

    def log(self):
        path = self.dir / "log/qmf.log"
        return path.read_text(errors="replace") if path.exists() else ""

    def expect_log(self, text, seconds=10.0):
        self.assertTrue(wait_for(lambda: text in self.log(), seconds), f"{text!r} in\n{self.log()}")

    def stop(self, service):
        begin = time.monotonic()
        service.send_signal(signal.SIGTERM)
        self.assertEqual(service.wait(15), 0, self.log())
        self.assertLess(time.monotonic() - begin, 10)

    def property(self, name):
        return subprocess.run(["busctl", "--system", "get-property", *DAEMON,
                               "com.quillmere.streamer.Status", name],
                              capture_output=True, text=True).stdout.strip()


class StartAndEnd(ServiceTest):
    def test_runs_without_a_desktop_and_leaves_nothing(self):
        service = self.start()
        runtime = pathlib.Path("/run/quillmere-streamer")
        self.assertTrue(runtime.is_dir())
        (runtime / "auto_update/1").mkdir(parents=True)
        (runtime / "portal").mkdir()
        (runtime / "portal/file").write_text("x")
        self.assertEqual(self.property("BackendConnected"), "b false")

        ticks = sum(map(int, pathlib.Path(f"/proc/{service.pid}/stat").read_text().split()[13:15]))
        time.sleep(5)
        used = sum(map(int, pathlib.Path(f"/proc/{service.pid}/stat").read_text().split()[13:15]))
        self.assertLess(used - ticks, 100, "hundredths of a second in 5 s: something spins")
        self.assertEqual(
            (self.dir / "log/qms.log").read_text().count("No seats found"), 1)

        self.stop(service)
        self.assertEqual(os.listdir(runtime), ["auto_update"])
        self.assertTrue((runtime / "auto_update/1").is_dir())
        self.assertIn(f"Sent from PID {os.getpid()}", self.log())
        self.assertIn("QMFeature exit(0)", self.log())

    def start_busy(self):
        """A service with one thread of its pool stuck in a command."""
        # The idle time of a Wayland session is asked for on the pool, by this command.
        (self.dir / "runuser").write_text(f"#!/bin/sh\ntouch {self.dir}/busy\nexec sleep 600\n")
        (self.dir / "runuser").chmod(0o755)
        log_in("c1", USER, "wayland")
        service = self.start(PATH=f"{self.dir}:{os.environ['PATH']}")
        self.assertTrue(wait_for((self.dir / "busy").exists))
        return service

    def test_ends_while_a_pool_thread_is_busy(self):
        self.stop(self.start_busy())
        self.assertFalse(is_running("sleep"))

    def test_second_signal_kills(self):
        service = self.start_busy()
        service.send_signal(signal.SIGTERM)
        self.expect_log("Got signal 15")
        service.send_signal(signal.SIGTERM)
        self.assertEqual(service.wait(10), -signal.SIGKILL)

    def test_ends_when_it_loses_its_name_or_never_gets_it(self):
        first = self.start()
        runtime_file = pathlib.Path("/run/quillmere-streamer/file")
        runtime_file.touch()
        (self.dir / "log/qmf.log").unlink()
        second = self.spawn(str(self.dir / "QMFeature"))
        self.assertNotEqual(second.wait(15), 0)
        self.assertIn("Another instance has the name", self.log())
        self.assertIsNone(first.poll())
        self.assertTrue(runtime_file.exists(), "the loser cleans nothing up")
        self.bus.kill()
        self.assertEqual(first.wait(15), 0)

    def test_crash_leaves_a_dump_and_no_file_of_a_session(self):
        service = self.start()
        session_file = pathlib.Path("/run/quillmere-streamer/data.123456")
        session_file.touch()
        service.send_signal(signal.SIGSEGV)
        self.assertNotEqual(service.wait(30), 0)
        self.assertEqual(len(list((self.dir / "dump").glob("*.dmp"))), 1)
        self.assertEqual((self.dir / "dump/user").stat().st_mode & 0o7777, 0o1777)
        self.start()
        self.assertFalse(session_file.exists())


class LocalSockets(ServiceTest):
    def test_pipe_of_the_desktop_program(self):
        self.start()
        first = hello()
        self.assertEqual(first.recv(8, socket.MSG_WAITALL), struct.pack("<II", HELLO, 0))
        # Skipped: 16 bytes of something else. Then a request that is answered.
        first.sendall(b"?" * 16 + message(31, 0x70005) + message(31, 0x7000C))
        kind, cmd_id, tool = receive_message(first)
        self.assertEqual((kind, cmd_id), (27, 0x70005))
        self.assertIn(tool.decode().split("/")[-1], ["", "apt", "dnf", "yum"])
        self.assertEqual(receive_message(first), (27, 0, b""))

        second = hello(b"")
        self.assertEqual(second.recv(8, socket.MSG_WAITALL), struct.pack("<II", HELLO, 0))
        self.assertTrue(is_closed(first))
        second.sendall(message(29, 0, b"x" * 1024000))
        self.expect_log("GUI is ready")
        second.sendall(struct.pack("<IIII", MESSAGE, 29, 0, 1024001))
        self.assertTrue(is_closed(second))

    def test_agent_publishes_its_session(self):
        self.start()
        agent = connect("QMAgent.sock")
        agent.sendall(message(1501, 0, b"no json"))
        agent.sendall(message(1501, 0, b'{"displayname": "Ann", "session_id": "17"}'))
        self.assertTrue(wait_for(lambda: self.property("CommandSessionClient") == 's "Ann"'))
        self.assertTrue(wait_for(lambda: self.property("CommandSessionId") == 's "17"'))
        agent.sendall(message(1502))
        self.assertTrue(wait_for(lambda: self.property("CommandSessionClient") == 's ""'))

    def test_awaits_a_name_that_somebody_holds(self):
        thief = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
        thief.bind("\0QMFeature.sock")
        service = self.spawn(str(self.dir / "QMFeature"))
        self.expect_log("bind() failed")
        thief.close()
        self.assertTrue(wait_for(lambda: listening("QMFeature.sock")))
        self.stop(service)

    def test_requests_of_the_utility(self):
        service = self.start()
        self.assertEqual(request(1).recv(8, socket.MSG_WAITALL), struct.pack("<II", 1, 0))
        self.assertTrue(is_closed(request(9)))
        self.assertTrue(is_closed(request(5)))
        self.assertEqual(service.wait(10), 0)

    def test_stays_online_when_it_cannot_have_a_new_id(self):
        self.start()
        config = str(self.dir / "config")
        subprocess.run(["mount", "--bind", config, config], check=True)
        subprocess.run(["mount", "-o", "remount,ro,bind", config], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", config], check=True)  # maybe in use
        self.assertEqual(self.ask_for_new_id(), 0)
        self.expect_log("the old one stays", 20)
        self.expect_log("Login request")

    def ask_for_new_id(self, **who):
        asker = request(3, **who)
        asker.settimeout(20)
        return struct.unpack("<II", asker.recv(8, socket.MSG_WAITALL))[1]

    def test_only_administrators_give_a_teams_computer_a_new_id(self):
        config = self.dir / "config/global.conf"
        config.write_text("[DEFAULT]\nLogLevel=1\nCloudTeamName=T\nCloudTeamOwner=O\nCloudDCode=D\n"
                          "ServerUUID=the-old-one\n")
        log_in("c1", USER)
        service = self.start()
        self.assertEqual(self.ask_for_new_id(uid=USER), 0)
        self.assertIn("the-old-one", config.read_text())
        self.assertEqual(self.ask_for_new_id(), 1)
        self.assertEqual(service.wait(10), 0)
        self.assertNotIn("the-old-one", config.read_text())

    def test_a_user_has_one_folder_for_updates(self):
        own = pathlib.Path(f"/run/user/{USER}")
        own.mkdir(parents=True)
        os.chown(own, USER, -1)
        log_in("c1", USER)
        service = self.start()
        window = hello(uid=USER)
        window.recv(8, socket.MSG_WAITALL)
        for _ in range(3):
            window.sendall(message(31, 0) + message(31, 1))
            while not (folder := receive_message(window)[2]):
                pass  # the answer to a check, which finds no back end
        folder = pathlib.Path(folder.decode())
        self.assertEqual(list(own.iterdir()), [folder])
        self.assertEqual(folder.stat().st_uid, USER)
        self.stop(service)
        self.assertEqual(os.listdir(own), [])

        # What he has moved into its place, and could not delete himself, stays.
        service = self.start()
        window = hello(uid=USER)
        window.recv(8, socket.MSG_WAITALL)
        window.sendall(message(31, 1))
        folder = pathlib.Path(receive_message(window)[2].decode())
        (own / "of root").mkdir()
        (own / "of root/file").touch()
        folder.rename(own / "moved")
        (own / "of root").rename(folder)
        self.stop(service)
        self.assertTrue((folder / "file").exists())

    def test_many_clients_leave_nothing_behind(self):
        service = self.start()

        def count():
            return [len(os.listdir(f"/proc/{service.pid}/{what}")) for what in ("fd", "task")]

        self.assertTrue(is_closed(request(9)))
        before = count()
        silent = [connect("QMFeature.sock") for _ in range(200)]
        begin = time.monotonic()
        self.assertEqual(request(1).recv(8, socket.MSG_WAITALL), struct.pack("<II", 1, 0))
        self.assertLess(time.monotonic() - begin, 2)
        for _ in range(1000):
            request(9).close()
        self.assertTrue(all(map(is_closed, silent)))
        for _ in range(200):
            hello().close()
            connect("QMChat.sock").close()
        # The ended pipes stay in their places, each with the descriptor that wakes it.
        self.assertTrue(wait_for(lambda: count()[0] <= before[0] + 2 and count()[1] <= before[1]),
                        f"{before} {count()}")

    def test_credentials_decide(self):
        log_in("c1", USER)
        group = 4242
        os.chown(self.dir / "config/global.conf", 0, group)
        self.start()
        for name in ("QMFeature.sock", "QMAgent.sock", "QMChat.sock"):
            self.assertTrue(is_closed(connect(name, uid=OTHER_USER)), name)
        self.assertTrue(is_closed(connect("QMAgent.sock", uid=USER)), "it is given tokens")
        self.assertEqual(hello(uid=USER).recv(8, socket.MSG_WAITALL), struct.pack("<II", HELLO, 0))
        # Who may write the configuration may use the utility, but not answer for the user.
        self.assertEqual(request(1, uid=OTHER_USER, groups=[group]).recv(8, socket.MSG_WAITALL),
                         struct.pack("<II", 1, 0))
        self.assertTrue(is_closed(hello(uid=OTHER_USER, groups=[group])))


class Bus(ServiceTest):
    def call(self, uid, *arguments):
        result = subprocess.run(["busctl", "--system", "call", DAEMON[0], DAEMON[1], *arguments],
                                user=uid, capture_output=True, text=True)
        return result.stdout + result.stderr

    def test_only_the_desktop_user_tests_proxies(self):
        log_in("c1", USER)
        self.start()
        test = ["com.quillmere.streamer.Proxy", "Test", "ssqss", "http", "127.0.0.1", "1", "", ""]
        self.assertEqual(self.call(USER, *test), "b false\n")
        self.assertIn("Access denied", self.call(OTHER_USER, *test))
        self.assertIn("b false", self.call(OTHER_USER, "org.freedesktop.DBus.Properties", "Get",
                                           "ss", "com.quillmere.streamer.Status",
                                           "BackendConnected"))


class Desktop(ServiceTest):
    def start_desktop(self, session, uid, key_owner=None, server=None, options=()):
        """An X server, of that user as a rule, and one process which knows the way to it."""
        # Servers of the same number would fight over a file in /tmp, whatever their namespace.
        display = f":{random.randrange(100, 50000)}"
        key, server_key = f"/run/key{display}", f"/run/server_key{display}"
        for path, owner in ((key, key_owner or uid), (server_key, uid)):
            subprocess.run(["xauth", "-q", "-f", path, "add", display, ".", "5e" * 16], check=True)
            os.chown(path, owner, uid)
        self.spawn("Xvfb", display, "-auth", server_key, "-nolock", "-nolisten", "tcp", *options,
                   user=uid if server is None else server, stderr=subprocess.DEVNULL)
        self.assertTrue(wait_for(lambda: os.path.exists(f"/tmp/.X11-unix/X{display[1:]}")))
        self.addCleanup(pathlib.Path(f"/tmp/.X{display[1:]}-lock").unlink, missing_ok=True)
        self.register(session, uid, display)
        return display

    def register(self, session, uid, *displays):
        """A process for each display that a user names in his session."""
        for display in displays:
            process = self.spawn("sleep", "600", user=uid, env={
                "PATH": os.environ["PATH"], "DISPLAY": display, "XAUTHORITY": f"/run/key{display}",
                "DBUS_SESSION_BUS_ADDRESS": f"unix:path=/run/user/{uid}/bus"})
            self.join_session(session, uid, process.pid)

    @staticmethod
    def join_session(session, uid, pid):
        group = pathlib.Path(f"/sys/fs/cgroup/user.slice/user-{uid}.slice/session-{session}.scope")
        group.mkdir(parents=True, exist_ok=True)
        with (group / "cgroup.procs").open("a") as processes:
            processes.write(f"{pid}\n")

    def test_hands_no_key_of_others_to_a_users_display(self):
        self.start_desktop("c1", USER, key_owner=OTHER_USER)
        log_in("c1", USER)
        self.start()
        self.expect_log("Failed to connect X server of user")

    def test_leads_no_user_to_the_display_of_another(self):
        closed = [self.start_desktop(f"c{server}", OTHER_USER, server=server)
                  for server in (OTHER_USER, 0)]
        self.register("c1", USER, *closed)
        log_in("c1", USER)
        self.start()
        self.expect_log("Failed to connect X server of user")
        own = self.start_desktop("c1", USER)
        log_in("c2", OTHER_USER)
        self.expect_log("UID changed")
        log_in("c1", USER)
        self.expect_log(f"Set env DISPLAY = {own},")

    def test_passes_by_a_false_display(self):
        display = self.start_desktop("c1", USER, options=["-nolisten", "local"])
        false = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
        false.bind(f"\0/tmp/.X11-unix/X{display[1:]}")
        pid = os.fork()
        if pid == 0:  # the kernel remembers who begins to listen
            os.setuid(OTHER_USER)
            false.listen()
            os._exit(0)
        os.waitpid(pid, 0)
        log_in("c1", USER)
        self.start()
        self.expect_log(f"Set env DISPLAY = {display},")
        false.settimeout(5)
        self.assertEqual(false.accept()[0].recv(1), b"", "he hears nothing")

    def test_finds_the_display_when_the_disk_with_its_key_answers_again(self):
        display = self.start_desktop("c1", USER)
        disk, key = pathlib.Path("/run/disk"), pathlib.Path(f"/run/key{display}")
        disk.mkdir()
        shutil.move(key, disk / "key")
        key.symlink_to(disk / "key")
        self.start()
        with hanging_disk(disk):
            log_in("c1", USER)
            time.sleep(33)  # a display is searched for during 30 s
        self.expect_log(f"Set env DISPLAY = {display},")

    def test_follows_the_active_user(self):
        self.start()
        first = self.start_desktop("c1", USER)
        second = self.start_desktop("c2", OTHER_USER)
        log_in("c1", USER)
        self.expect_log(f"UID changed from 0 to {USER}")
        self.expect_log(f"Set env DISPLAY = {first},")
        gui = hello(uid=USER)
        gui.recv(8, socket.MSG_WAITALL)
        late = connect("QMFeature.sock", uid=USER)

        log_in("c2", OTHER_USER)
        self.expect_log(f"UID changed from {USER} to {OTHER_USER}")
        late.sendall(struct.pack("<II", HELLO, 0))
        self.assertTrue(is_closed(late))
        gui.sendall(message(31, 5))
        self.expect_log(f"Set env DISPLAY = {second},")
        gui.settimeout(1)
        self.assertRaises(TimeoutError, gui.recv, 1)  # he no longer answers for the desktop
        log_in("c1", USER)
        gui.settimeout(10)
        gui.sendall(message(31, 5))
        self.assertEqual(receive_message(gui)[:2], (27, 5))
        log_in("c2", OTHER_USER)
        self.expect_log(f"Set env DISPLAY = {second},")

    def test_the_user_before_does_not_answer_for_the_next(self):
        log_in("c1", USER)
        self.start()
        # While his first program reads no answers, the second one can't take its place.
        first = hello(uid=USER)
        first.settimeout(0.2)
        with self.assertRaises(TimeoutError):
            while True:
                first.sendall(message(31, 5) * 100)
        second = hello(uid=USER)
        second.recv(8, socket.MSG_WAITALL)
        log_in("c2", OTHER_USER)
        self.expect_log(f"UID changed from {USER} to {OTHER_USER}")
        second.sendall(message(31, 5))
        second.settimeout(4)
        self.assertRaises(TimeoutError, second.recv, 1)
        log_in("c1", USER)
        second.settimeout(10)
        second.sendall(message(31, 5))
        self.assertEqual(receive_message(second)[:2], (27, 5))


class Agent(ServiceTest):
    def test_comes_back_after_it_was_killed(self):
        agent = self.dir / "QMAgent"
        agent.write_text('#!/bin/sh\necho "$1 $LD_LIBRARY_PATH $HOME" > "$LD_LIBRARY_PATH/started"\n'
                         "exec sleep 600\n")
        agent.chmod(0o755)
        service = self.start()
        self.expect_log("QMAgent PID = ", 15)
        self.assertTrue(wait_for((self.dir / "started").exists))
        self.assertEqual((self.dir / "started").read_text(), f"/run/quillmere-streamer {self.dir} \n")
        first = int(re.search(r"QMAgent PID = (\d+)", self.log())[1])
        connection = connect("QMAgent.sock")
        connection.sendall(message(1501, 0, b'{"displayname": "Ann", "session_id": "17"}'))
        self.assertTrue(wait_for(lambda: self.property("CommandSessionClient") == 's "Ann"'))
        os.kill(first, signal.SIGKILL)
        killed = time.monotonic()
        self.expect_log(f"QMAgent({first}) killed by signal 9")
        self.assertTrue(wait_for(lambda: self.property("CommandSessionClient") == 's ""'))
        self.assertTrue(wait_for(lambda: self.log().count("QMAgent PID = ") == 2, 15))
        self.assertAlmostEqual(time.monotonic() - killed, 10, delta=2)
        self.stop(service)
        self.assertFalse(is_running("sleep"))


class OnDemandEdition(ServiceTest):
    def test_lives_as_long_as_its_window(self):
        os.rename(self.dir / "QMFeature", self.dir / "QMFeatureKIV")
        window = self.dir / "QMStreamerKIV"
        # What it opened, as a file manager, outlives it.
        window.write_text("#!/bin/sh\necho open\ntail -f /dev/null &\n"
                          "while ! test -e close; do sleep 0.1; done\n")
        window.chmod(0o755)
        runtime = pathlib.Path("/run/user")
        runtime.mkdir(exist_ok=True)
        bus = runtime / "bus"
        start_bus(self.processes, bus, "session")
        for path in (runtime, self.dir, self.dir / "config", self.dir / "config/global.conf"):
            os.chown(path, USER, USER)
        log_in("c1", OTHER_USER, "wayland", session_class="greeter")  # he works over the network
        service = self.spawn(str(self.dir / "QMFeatureKIV"), user=USER, group=USER, cwd=self.dir,
                             env={"PATH": os.environ["PATH"], "XDG_RUNTIME_DIR": str(runtime),
                                  "DBUS_SESSION_BUS_ADDRESS": f"unix:path={bus}"})
        name = hashlib.md5(str(self.dir).encode()).hexdigest() + "/QMFeatureKIV.sock"
        self.assertTrue(wait_for(lambda: listening(name)), self.log())
        self.assertTrue(is_closed(connect(name, uid=OTHER_USER)))
        gui = connect(name, uid=USER)
        gui.sendall(struct.pack("<II", HELLO, 0))
        self.assertEqual(gui.recv(8, socket.MSG_WAITALL), struct.pack("<II", HELLO, 0))
        self.assertRaises(ConnectionRefusedError, connect, "QMAgent.sock")
        self.assertRegex(self.log(), rf"type = , class = , user = \w+ \({USER}\)")

        (self.dir / "close").touch()
        self.assertEqual(service.wait(15), 0, self.log())
        self.assertIn("KIV GUI: open", self.log())


if __name__ == "__main__":
    enter_namespaces()
    unittest.main(argv=sys.argv[1:], verbosity=2, warnings="ignore")
