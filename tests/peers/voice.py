"""A voice for the viewer's microphone: a pure tone in packets of Opus, and what is left of it in a
recording. An odd number of half waves fits a packet, so that a lost or repeated one shows."""

import array
import cmath
import ctypes
import math

RATE, PACKET = 48000, 960
TONE = 1025  # Hz
VOIP = 2048


def packets(count):
    opus = ctypes.CDLL("libopus.so.0")
    opus.opus_encoder_create.restype = ctypes.c_void_p
    encoder = ctypes.c_void_p(opus.opus_encoder_create(RATE, 1, VOIP, None))
    out = ctypes.create_string_buffer(1500)
    for start in range(0, count * PACKET, PACKET):
        sound = array.array("h", (round(9000 * math.sin(2 * math.pi * TONE * n / RATE))
                                  for n in range(start, start + PACKET)))
        size = opus.opus_encode(encoder, sound.tobytes(), PACKET, out, len(out))
        yield out.raw[:size]
    opus.opus_encoder_destroy(encoder)


def unbroken_seconds(recording):
    """The longest piece of 16-bit sound that holds nothing but the tone, without a jump."""
    sound = array.array("h", recording[:len(recording) // 2 * 2])
    step = PACKET // 2
    longest = length = 0
    last = None
    for start in range(0, len(sound) - step, step):
        block = sound[start:start + step]
        tone = sum(value * cmath.exp(-2j * math.pi * TONE * (start + n) / RATE)
                   for n, value in enumerate(block))
        power = sum(value * value for value in block)
        pure = power > 1e6 * step and 2 * abs(tone) ** 2 / step > 0.9 * power
        goes_on = pure and last is not None and abs(cmath.phase(tone / last)) < 0.5
        length = length + 1 if goes_on else 0
        longest = max(longest, length)
        last = tone if pure else None
    return longest * step / RATE
