"""A machine of its own for tests and the demo: namespaces with a loopback network, a system
bus, the files in which systemd-logind would describe the sessions, and desktops of users that
exist nowhere else.
"""

import contextlib
import os
import pathlib
import pwd
import shutil
import signal
import subprocess
import sys
import tempfile
import time

PROJECT = pathlib.Path(__file__).resolve().parents[1]
SYSTEM_BUS = "/run/dbus/system_bus_socket"
BUS_CONFIG = """<busconfig><type>{kind}</type><auth>EXTERNAL</auth>
<listen>unix:path={path}</listen>{policy}</busconfig>"""
POLICY = PROJECT / "config/com.quillmere.streamer.conf"
# What an installation is allowed on the usual system bus stands in its own file.
BUS_POLICY = {
    "system": f"""<policy context="default"><allow user="*"/><deny own="*"/>
<deny send_type="method_call"/><allow send_type="signal"/>
<allow send_requested_reply="true" send_type="method_return"/>
<allow send_requested_reply="true" send_type="error"/><allow receive_type="method_call"/>
<allow receive_type="method_return"/><allow receive_type="error"/>
<allow receive_type="signal"/><allow send_destination="org.freedesktop.DBus"/></policy>
<include>{POLICY}</include>""",
    "session": """<policy context="default"><allow user="*"/><allow own="*"/>
<allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/></policy>"""}


def enter_namespaces():
    """Starts the running program anew, cut off from the rest of the machine. All that it starts
    ends with it. Root only."""
    if not os.environ.get("IN_NAMESPACES"):
        os.environ["IN_NAMESPACES"] = "1"
        os.execv(PROJECT / "script/apart", [
            "apart", "unshare", "-m", "-p", "-n", "--fork", "--kill-child", "--mount-proc",
            sys.executable, *sys.argv])
    os.umask(0o022)  # its users share what is made here
    subprocess.run(["mount", "--make-rprivate", "/"], check=True)
    os.makedirs("/tmp/.X11-unix", exist_ok=True)
    for place in ("/run", "/sys/fs/cgroup", "/dev/shm", "/tmp/.X11-unix"):
        subprocess.run(["mount", "-t", "tmpfs", "-o", "mode=1777", "none", place], check=True)
    subprocess.run(["ip", "link", "set", "lo", "up"], check=True)
    # Its users may not be able to read the project.
    shutil.copytree(PROJECT / "deps/pulseaudio", "/run/pulseaudio")


def wait_for(what, seconds=10.0):
    """The first true value of what(), or the last false one when the time is over."""
    end = time.monotonic() + seconds
    while True:
        value = what()
        if value or time.monotonic() > end:
            return value
        time.sleep(0.02)


def log_in(session, uid, kind="x11", display="", session_class="user"):
    """What systemd-logind writes when that session becomes the active one."""
    files = {
        f"sessions/{session}": f"UID={uid}\nACTIVE=1\nSTATE=active\nSEAT=seat0\n"
                               f"CLASS={session_class}\nTYPE={kind}\nSERVICE=login\n"
                               + (f"DISPLAY={display}\n" if display else ""),
        "seats/seat0": f"ACTIVE={session}\nACTIVE_UID={uid}\nSESSIONS={session}\nUIDS={uid}\n",
    }
    for name, text in files.items():
        path = pathlib.Path("/run/systemd", name)
        path.parent.mkdir(parents=True, exist_ok=True)
        new = path.with_suffix(".new")
        new.write_text(text)
        new.rename(path)


@contextlib.contextmanager
def hanging_disk(folder):
    """What is mounted there never answers."""
    driver = os.open("/dev/fuse", os.O_RDWR)
    options = f"fd={driver},rootmode=40000,user_id=0,group_id=0,allow_other"
    subprocess.run(["mount", "-i", "-t", "fuse", "-o", options, "none", folder], check=True,
                   pass_fds=[driver])
    try:
        yield
    finally:
        subprocess.run(["umount", "-l", folder], check=True)
        os.close(driver)


class Processes:
    """Programs that end with this object, the last first. Ctrl-C does not reach them."""

    def __init__(self):
        self.running = []

    def spawn(self, *command, **options):
        process = subprocess.Popen([str(word) for word in command], start_new_session=True,
                                   **options)
        self.running.append(process)
        return process

    def end(self):
        while self.running:
            process = self.running.pop()
            if process.poll() is None:
                process.send_signal(signal.SIGTERM)
                try:
                    process.wait(5)
                except subprocess.TimeoutExpired:
                    process.kill()
            process.wait()


def start_bus(processes, path, kind="system", **options):
    path = pathlib.Path(path)
    path.parent.mkdir(parents=True, exist_ok=True)
    config = path.with_suffix(".conf")
    config.write_text(BUS_CONFIG.format(kind=kind, path=path, policy=BUS_POLICY[kind]))
    bus = processes.spawn("dbus-daemon", f"--config-file={config}", "--nofork",
                          stderr=subprocess.DEVNULL, **options)
    if not wait_for(path.exists):
        raise TimeoutError("the bus did not start")
    return bus


PASSWORD = "correct horse"  # of every user below


def add_user(name, uid, home):
    """An account that exists in this mount namespace only, also where the machine has one of that
    name or number: the first one counts."""
    password = subprocess.run(["openssl", "passwd", "-6", PASSWORD], check=True,
                              capture_output=True, text=True).stdout.strip()
    for file, line in (("passwd", f"{name}:x:{uid}:{uid}::{home}:/bin/sh"),
                       ("group", f"{name}:x:{uid}:"),
                       ("shadow", f"{name}:{password}:20000:0:99999:7:::")):
        place = pathlib.Path("/etc", file)
        with tempfile.NamedTemporaryFile("w", dir="/run", delete=False) as own:
            own.write(line + "\n" + place.read_text())
        os.chmod(own.name, 0o600 if file == "shadow" else 0o644)
        subprocess.run(["mount", "--bind", own.name, place], check=True)
    return pwd.getpwnam(name)


class Desktop:
    """A user with an X display and a sound server, as the login manager would start them."""

    PASSWORD = PASSWORD

    def __init__(self, name, uid, size=(1280, 720), home=None):
        self.processes = Processes()
        self.home = pathlib.Path(home or tempfile.mkdtemp(prefix=f"{name}-"))
        self.user = add_user(name, uid, self.home)
        self.runtime = pathlib.Path(f"/run/user/{uid}")
        for path in (self.home, self.runtime):
            path.mkdir(parents=True, exist_ok=True)
            os.chown(path, uid, uid)
            path.chmod(0o700)
        self.size = size
        self.display = self._start_x(size)
        self.environment = {
            "PATH": os.environ["PATH"], "HOME": str(self.home), "USER": name, "LANG": "C.UTF-8",
            "DISPLAY": self.display, "XDG_RUNTIME_DIR": str(self.runtime)}
        self.start_sound()
        self.register()

    def spawn(self, *command, **options):
        """A program of this user, on this desktop."""
        uid = self.user.pw_uid
        options.setdefault("stdout", subprocess.DEVNULL)
        options.setdefault("stderr", subprocess.DEVNULL)
        return self.processes.spawn(*command, user=uid, group=uid, extra_groups=[],
                                    env=self.environment, cwd=self.home, **options)

    def copy(self, text, target="UTF8_STRING"):
        """As a program does that offers this text; it goes on until another one copies."""
        self.spawn("xclip", "-selection", "clipboard", "-t", target,
                   stdin=subprocess.PIPE).communicate(text.encode())

    def paste(self, target="UTF8_STRING"):
        """What a program gets that pastes text; empty when there is none."""
        program = self.spawn("xclip", "-selection", "clipboard", "-o", "-t", target,
                             stdout=subprocess.PIPE)
        return program.communicate()[0].decode()

    def focus(self, title):
        """Waits for a window, and gives it the keyboard. Needs a window manager."""
        def xdotool(*command):
            return subprocess.run(["xdotool", *command], env=self.environment, text=True,
                                  capture_output=True, timeout=10).stdout.split()

        def has_keyboard():
            windows = xdotool("search", "--onlyvisible", "--name", title)
            if windows and xdotool("getactivewindow") != windows[-1:]:
                xdotool("windowactivate", windows[-1])
                time.sleep(0.2)
            return windows and xdotool("getactivewindow") == windows[-1:]

        if not wait_for(has_keyboard, 30):
            raise TimeoutError(f"no window {title}")
        time.sleep(0.3)  # the program learns of it

    def activate(self, **details):
        log_in(self.session, self.user.pw_uid, **details)

    def end(self):
        self.processes.end()
        shutil.rmtree(self.home, ignore_errors=True)

    def _start_x(self, size):
        read, write = os.pipe()
        self.processes.spawn(
            "Xvfb", "-displayfd", write, "-ac", "-nolisten", "tcp", "-noreset",
            "-nolock",  # the lock files are not in these namespaces
            "-screen", "0", f"{size[0]}x{size[1]}x24", pass_fds=[write],
            stderr=subprocess.DEVNULL)
        os.close(write)
        with os.fdopen(read) as answer:
            number = answer.readline().strip()
        if not number:
            raise RuntimeError("Xvfb did not start")
        return f":{number}"

    def start_sound(self):
        self.sound = self.spawn(
            "/run/pulseaudio/pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1",
            "--log-level=error", "-L", "module-native-protocol-unix",
            "-L", "module-null-sink sink_name=speaker rate=48000")
        if not wait_for((self.runtime / "pulse/native").exists):
            raise TimeoutError("the sound server did not start")

    def register(self):
        """The service learns the way to a desktop from the environment of its processes."""
        uid = self.user.pw_uid
        self.session = f"c{uid}"
        process = self.spawn("sleep", "1000000")
        group = pathlib.Path(
            f"/sys/fs/cgroup/user.slice/user-{uid}.slice/session-{self.session}.scope")
        group.mkdir(parents=True, exist_ok=True)
        (group / "cgroup.procs").write_text(f"{process.pid}\n")
