"""What a viewer received, made visible: pictures, the age of each, and the sound."""

import ctypes
import pathlib
import struct
import subprocess
import threading
import time

from viewer import AUDIO, LinkClosed

CLOCK_BITS, CLOCK_SQUARE = 24, 16  # as tests/clock_window.cpp draws them


def ffmpeg(stream, *arguments):
    """What it prints, when it reads an H.264 stream. Ctrl-C is for its caller alone."""
    return subprocess.run(
        ["ffmpeg", "-loglevel", "error", "-y", *map(str, arguments)], input=stream,
        stdout=subprocess.PIPE, check=True, start_new_session=True).stdout


def decode(stream, crop, pixel_format="gray"):
    """The pixels of one area, (width, height, x, y), of each picture of an H.264 stream."""
    width, height, x, y = crop
    raw = ffmpeg(stream, "-f", "h264", "-i", "pipe:0", "-vf", f"crop={width}:{height}:{x}:{y}",
                 "-fps_mode", "passthrough", "-f", "rawvideo", "-pix_fmt", pixel_format, "pipe:1")
    size = width * height * (1 if pixel_format == "gray" else 3)
    return [raw[i:i + size] for i in range(0, len(raw), size)]


def read_clock(pixels):
    """The milliseconds that the squares of a clock window show."""
    middle = CLOCK_SQUARE // 2 * (CLOCK_BITS * CLOCK_SQUARE) + CLOCK_SQUARE // 2
    value = 0
    for bit in range(CLOCK_BITS):
        value = value << 1 | (pixels[middle + bit * CLOCK_SQUARE] > 127)
    return value


class Recording:
    """Takes pictures and sound from a session."""

    def __init__(self, session):
        self.session = session
        self.pictures = []  # (time of arrival, access unit)
        self.packets = []
        self.rate = self.samples = 0
        threading.Thread(target=self._take_sound, daemon=True).start()

    def _take_sound(self):
        link = self.session.link
        try:
            self.rate, _, self.samples = struct.unpack(">IHH", link.recv(AUDIO, 8, 60))
            while True:
                size, _ = struct.unpack("<II", link.recv(AUDIO, 8, 3600))
                if size:
                    self.packets.append(link.recv(AUDIO, size))
        except (LinkClosed, TimeoutError):
            pass

    def take(self, seconds):
        """At least one picture, and more for that long: each is asked for when the one before has
        come. All are kept, since each builds on those before."""
        end = time.monotonic() + seconds
        while True:
            picture = self.session.frame()
            self.pictures.append((time.monotonic(), picture))
            if time.monotonic() >= end:
                return

    @property
    def stream(self):
        return b"".join(picture for _, picture in self.pictures)

    @property
    def fps(self):
        first, last = self.pictures[0][0], self.pictures[-1][0]
        return (len(self.pictures) - 1) / (last - first)

    def delays(self, x, y):
        """Milliseconds from drawing to arrival, of each picture, by a clock window's squares."""
        areas = decode(self.stream, (CLOCK_BITS * CLOCK_SQUARE, CLOCK_SQUARE, x, y))
        return [(int(arrival * 1000) - read_clock(area)) % (1 << CLOCK_BITS)
                for (arrival, _), area in zip(self.pictures, areas)]

    def sound(self, library):
        """16-bit stereo samples. `library`: the CELT library of the installation."""
        celt = ctypes.CDLL(str(library))
        for name in ("celt_mode_create", "celt_decoder_create"):
            getattr(celt, name).restype = ctypes.c_void_p
        mode = celt.celt_mode_create(self.rate, self.samples, None)
        decoder = celt.celt_decoder_create(ctypes.c_void_p(mode), 2, None)
        pcm = ctypes.create_string_buffer(self.samples * 4)
        out = bytearray()
        for packet in self.packets:
            if celt.celt_decode(ctypes.c_void_p(decoder), packet, len(packet), pcm) != 0:
                raise ValueError("the decoder refused a packet")
            out += pcm.raw
        return bytes(out)

    def save_picture(self, path):
        """The last picture."""
        ffmpeg(self.stream, "-f", "h264", "-i", "pipe:0", "-update", 1,
               "-fps_mode", "passthrough", path)

    def follow(self, path):
        """Renews the picture at `path` once a second, for ever."""
        decoder = subprocess.Popen(
            ["ffmpeg", "-loglevel", "error", "-y", "-r", f"{self.fps:.3f}", "-f", "h264", "-i",
             "pipe:0", "-r", "1", "-update", "1", "-atomic_writing", "1", str(path)],
            stdin=subprocess.PIPE, start_new_session=True)
        decoder.stdin.write(self.stream)
        while True:
            decoder.stdin.write(self.session.frame())

    def save_video(self, path, library):
        path = pathlib.Path(path)
        raw = path.with_suffix(".pcm")
        raw.write_bytes(self.sound(library) if self.packets else b"")
        sound = ["-f", "s16le", "-ar", str(self.rate), "-ac", "2", "-i", str(raw)]
        ffmpeg(self.stream, "-r", f"{self.fps:.3f}", "-f", "h264", "-i", "pipe:0",
               *(sound if self.packets else []), "-c:v", "copy", path)
        raw.unlink()
