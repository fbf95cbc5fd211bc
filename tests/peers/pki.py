"""Certificates for the stand-ins: a CA made anew for each run, and servers it signed."""

import os
import subprocess


class Pki:
    """`ca` is the file to trust. Further certificates may be flawed on purpose."""

    def __init__(self, directory):
        self.directory = str(directory)
        os.makedirs(self.directory, exist_ok=True)
        self.ca = self._path("ca.pem")
        self._openssl("req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=Test CA",
                      "-keyout", self._path("ca.key"), "-out", self.ca, "-days", "30",
                      "-addext", "keyUsage=critical,keyCertSign,cRLSign")

    def server(self, name="localhost", days=30):
        """A file with certificate and key. days=-1: expired."""
        stem = f"{name}{days}"
        pem, key, csr, ext = (self._path(stem + end) for end in (".pem", ".key", ".csr", ".ext"))
        if os.path.exists(pem):
            return pem
        self._openssl("req", "-newkey", "rsa:2048", "-nodes", "-subj", f"/CN={name}",
                      "-keyout", key, "-out", csr)
        names = f"DNS:{name}" + (",IP:127.0.0.1" if name == "localhost" else "")
        with open(ext, "w") as file:
            file.write(f"subjectAltName={names}\n")
        if days > 0:
            self._openssl("x509", "-req", "-in", csr, "-CA", self.ca, "-CAkey",
                          self._path("ca.key"), "-set_serial", str(len(os.listdir(self.directory))),
                          "-extfile", ext, "-out", pem, "-days", str(days))
        else:
            self._expired(csr, ext, pem)
        with open(pem, "a") as out, open(key) as file:
            out.write(file.read())
        return pem

    def _expired(self, csr, ext, pem):
        # Only the "ca" command sets both dates in every release of OpenSSL 3.
        config = self._path("ca.cnf")
        with open(config, "w") as file:
            file.write("[ca]\ndefault_ca=d\n[d]\ndatabase=%s\nserial=%s\nnew_certs_dir=%s\n"
                       "default_md=sha256\npolicy=p\n[p]\ncommonName=supplied\n"
                       % (self._path("index"), self._path("serial"), self.directory))
        open(self._path("index"), "w").close()
        with open(self._path("serial"), "w") as file:
            file.write("77\n")
        self._openssl("ca", "-batch", "-notext", "-config", config, "-cert", self.ca, "-keyfile",
                      self._path("ca.key"), "-in", csr, "-out", pem, "-extfile", ext,
                      "-startdate", "20200101000000Z", "-enddate", "20200201000000Z")

    def _path(self, name):
        return os.path.join(self.directory, name)

    @staticmethod
    def _openssl(*arguments):
        environment = {k: v for k, v in os.environ.items() if not k.startswith("OPENSSL_")}
        subprocess.run(["openssl", *arguments], check=True, env=environment,
                       stdout=subprocess.DEVNULL, stderr=subprocess.PIPE)
