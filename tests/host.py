"""The service as an installation runs it, with the stand-ins of its cloud around it."""

import os
import pathlib
import re
import shutil
import signal
import sys
import time

from machine import Processes, start_bus

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from backend import Backend  # noqa: E402
from pki import Pki  # noqa: E402
from quic import QuicRelay  # noqa: E402
from relay import Relay  # noqa: E402


QUIC_PORT = 9445


class Cloud:
    """Back end and relay, with a certificate that only their hosts trust. `quic_peer`: the
    program that lets the relay offer QUIC too."""

    def __init__(self, directory, quic_peer=None):
        self.pki = Pki(pathlib.Path(directory) / "pki")
        certificate = self.pki.server()
        self.relay = Relay(certificate)
        self.backend = Backend(certificate, self.relay.port)
        self.quic = None
        if quic_peer:
            self.quic = QuicRelay(quic_peer, certificate, QUIC_PORT)
            self.relay.body = self.quic.answer()

    def end(self):
        if self.quic:
            self.quic.close()
        self.backend.close()
        self.relay.close()


class Host:
    """One installation of the service. `program_dir` is copied to `directory`; with `user` (a
    Desktop) it is the on-demand edition in that user's session, else the daemon."""

    def __init__(self, program_dir, directory, cloud, user=None, settings=()):
        self.dir = pathlib.Path(directory)
        self.cloud = cloud
        self.user = user
        self.processes = Processes()
        self.service = None
        shutil.copytree(program_dir, self.dir)
        self.program = self.dir / "QMFeature"
        self.environment = {
            "PATH": os.environ["PATH"], "LANG": "C.UTF-8",
            "SSL_CERT_FILE": cloud.pki.ca, "CURL_CA_BUNDLE": cloud.pki.ca}
        if user:
            self._make_on_demand()
        values = {"CloudServerID": 245, "CloudUserServer": "localhost",
                  "CloudUserPort": cloud.backend.port, "CloudTeamCode": "TEAM1", "LogLevel": 1,
                  "NoAudioToClient": 0, **dict(settings)}
        lines = "".join(f"{key}={value}\n" for key, value in values.items())
        (self.dir / "config").mkdir(exist_ok=True)
        (self.dir / "config/global.conf").write_text(
            f"[DEFAULT]\n{lines}\n[INSTALL]\nFallbackAccount=device@example.com\n"
            "FallbackPassword=0123456789abcdef\n")
        (self.dir / "enc2.bin").write_text("1," + "k" * 32)
        if user:
            uid = user.user.pw_uid
            for path in (self.dir, *self.dir.rglob("*")):
                os.chown(path, uid, uid)

    def _make_on_demand(self):
        self.program = self.program.rename(self.dir / "QMFeatureKIV")
        window = self.dir / "QMStreamerKIV"
        window.write_text("#!/bin/sh\nexec sleep 1000000\n")  # the service ends with its window
        window.chmod(0o755)
        bus = self.user.runtime / "bus"
        uid = self.user.user.pw_uid
        start_bus(self.processes, bus, "session", user=uid, group=uid)
        self.environment = {**self.user.environment, **self.environment,
                            "DBUS_SESSION_BUS_ADDRESS": f"unix:path={bus}"}

    def set(self, **settings):
        """Changes the configuration; only while the service doesn't run."""
        path = self.dir / "config/global.conf"
        text = path.read_text()
        for key, value in settings.items():
            text = re.sub(rf"(?m)^{key}=.*\n", "", text)
            text = text.replace("[DEFAULT]\n", f"[DEFAULT]\n{key}={value}\n")
        path.write_text(text)

    def start(self, **options):
        if self.user:
            uid = self.user.user.pw_uid
            options.update(user=uid, group=uid, extra_groups=[])
        with (self.dir / "output").open("ab") as output:
            self.service = self.processes.spawn(self.program, env=self.environment, stdout=output,
                                                stderr=output, **options)
        return self.service

    def stop(self):
        """Ends the service in good order; returns its exit status and the seconds it took."""
        begin = time.monotonic()
        self.service.send_signal(signal.SIGTERM)
        return self.service.wait(30), time.monotonic() - begin

    def end(self):
        self.processes.end()

    def log(self, name="qmf"):
        path = self.dir / f"log/{name}.log"
        return path.read_text(errors="replace") if path.exists() else ""

    def usage(self):
        """What must not grow from session to session: descriptors, threads and kB of memory."""
        status = pathlib.Path(f"/proc/{self.service.pid}/status").read_text()
        return (len(os.listdir(f"/proc/{self.service.pid}/fd")),
                int(re.search(r"Threads:\s+(\d+)", status)[1]),
                int(re.search(r"VmRSS:\s+(\d+)", status)[1]))
