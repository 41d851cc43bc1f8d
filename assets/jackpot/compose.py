#!/usr/bin/python3
"""Makes the sounds of the jackpot: ./compose.py [NAME...]   (needs python3-numpy and sox)

The instruments are those of the sample story.
"""
import importlib.util
import subprocess
import sys
from pathlib import Path

import numpy as np

HERE = Path(__file__).resolve().parent
spec = importlib.util.spec_from_file_location("instruments", HERE.parent.parent / "demo/art/compose.py")
play = importlib.util.module_from_spec(spec)
spec.loader.exec_module(play)
RATE, span, noise, hertz = play.RATE, play.span, play.noise, play.hertz


def mix(seconds, *sounds):
    """Sounds laid over each other: (at, sound, level)."""
    out = np.zeros(int(seconds * RATE))
    for at, sound, level in sounds:
        start = int(at * RATE)
        length = min(len(sound), len(out) - start)
        out[start:start + length] += sound[:length] * level
    return out


def thud(pitch, seconds=.35):
    """Something heavy that comes to rest: its pitch falls."""
    t = span(seconds)
    fall = pitch * (1 + 1.4 * np.exp(-t * 60))
    return np.sin(2 * np.pi * np.cumsum(fall) / RATE) * np.exp(-t * 14) * np.minimum(1, t / .001)


def clack(pitch, seconds=.09, seed=1):
    """Metal on metal."""
    t = span(seconds)
    ring = sum(np.sin(2 * np.pi * pitch * r * t + r) * np.exp(-t * d) for r, d in ((1, 60), (2.76, 85), (5.4, 130)))
    return ring / 2 + noise(seconds, seed, 1500, 9000, .2)[:len(t)] * np.exp(-t * 260)


def coin(note, seed):
    t = span(.5)
    pitch = hertz(note)
    return sum(level * np.sin(2 * np.pi * pitch * r * t + seed) * np.exp(-t * d) for r, level, d in ((1, 1, 11), (2.41, .6, 16), (3.87, .35, 26), (6.1, .2, 40)))


def click001():
    """A brake is told to grip."""
    return mix(.3, (0, clack(1250), .8), (.035, clack(760, seed=2), .9), (.035, thud(120, .22), .7))


def click002():
    """A reel falls into its notch."""
    return mix(.5, (0, thud(74, .42), 1), (0, clack(520, .14, 3), .5), (.055, clack(900, seed=4), .25))


def click003():
    """The lever goes down over its ratchet, and the reels start to whirr."""
    teeth = [(.02 + .035 * k, clack(700 + 45 * k, .06, k), .35 + .05 * k) for k in range(8)]
    t = span(1.9)
    speed = 8 + 26 * np.minimum(1, t / .35)
    turns = np.cumsum(speed) / RATE
    whirr = noise(1.9, 9, 300, 4000, .6)[:len(t)] * (.25 + .75 * np.abs(np.sin(np.pi * turns)) ** 12) * np.sin(np.pi * np.minimum(1, t / 1.9)) ** .7
    return mix(2.3, *teeth, (.33, thud(66, .5), 1), (.33, clack(430, .16, 11), .7), (.38, whirr, .55))


def charge001():
    """Three seconds that can't wait."""
    t = span(3)
    rise = 90 * 2 ** (t / 3 * 2.6)
    body = sum(np.sin(2 * np.pi * np.cumsum(rise * r) / RATE) / r for r in (1, 1.5, 2, 3))
    beat = .55 + .45 * np.sin(2 * np.pi * np.cumsum(4 + 14 * (t / 3) ** 2) / RATE)
    swell = (t / 3) ** 1.3 * np.minimum(1, (3 - t) / .05)
    air = noise(3, 7, 800, 9000, .5)[:len(t)]
    return (body * .5 * beat + air * .4) * swell


def brass(note, seconds):
    t = span(seconds)
    pitch = hertz(note) * (1 + .003 * np.sin(2 * np.pi * 5.5 * t) * np.minimum(1, t * 3))
    phase = 2 * np.pi * np.cumsum(pitch) / RATE
    bright = np.minimum(1, t / .06) * (.55 + .45 * np.exp(-t * 3))
    tone = sum(np.sin(phase * h) / h * bright ** (h / 3) for h in range(1, 9))
    return tone * np.minimum(1, t / .02) * np.minimum(1, (seconds - t) / .08)


def fanfare(beats, seconds):
    parts = [(at, brass(note, length), .3) for at, chord, length in beats for note in chord.split()]
    bells = [(at, play.pluck(hertz(chord.split()[-1]) * 2, 2), .45) for at, chord, _ in beats]
    return mix(seconds, *parts, *bells)


def win001():
    return fanfare(((0, "d4 f#4 a4", .14), (.16, "d4 f#4 a4", .14), (.32, "d4 a4 d5", .3), (.66, "e4 a4 c#5", .22), (.9, "f#4 a4 d5", 1.1)), 2.6)


def win003():
    up = [(.06 * k, play.pluck(hertz(n), 2.4), .5) for k, n in enumerate("d5 f#5 a5 d6 f#6 a6".split())]
    return mix(3.6, (0, fanfare(((0, "d4 a4 f#5", .2), (.24, "g4 b4 g5", .2), (.48, "a4 d5 a5", 2)), 3.4), 1), *up)


def coins001():
    rng = np.random.default_rng(5)
    notes = "d6 e6 f#6 a6 b6 d7 e7".split()
    falls = [(at, coin(notes[rng.integers(len(notes))], k), .25 + .3 * rng.random()) for k, at in enumerate(np.sort(rng.random(26) ** .8 * 1.25))]
    return mix(1.9, *falls)


def chest001():
    """A latch, the hinges, and light."""
    t = span(.5)
    groan = np.cumsum(150 + 90 * np.sin(np.pi * t / .5) + 18 * np.sin(2 * np.pi * 27 * t)) / RATE
    hinge = sum(np.sin(2 * np.pi * groan * h) / h for h in range(1, 9)) * np.sin(np.pi * t / .5) ** .7
    glitter = [(.3 + .05 * k, play.pluck(hertz(n), 1.8), .4) for k, n in enumerate("a5 d6 e6 f#6 a6 d7".split())]
    return mix(2.4, (0, clack(620, .15, 6), .9), (0, thud(90), .8), (.05, hinge, .3), *glitter)


def music():
    """A fairground waltz for a music box, that never quite comes home."""
    beat, loop = .34, None
    bars = "d3:f4:a4 d3:f4:a4 a2:e4:a4 a2:e4:g4 bb2:d4:f4 g2:d4:bb4 a2:c#4:g4 a2:e4:g4 d3:f4:a4 c3:e4:g4 bb2:f4:bb4 f2:f4:a4 g2:g4:bb4 a2:e4:g4 d3:f4:a4 a2:e4:g4".split()
    tune = ("a5:2 f5:1 d5:1 f5:1 a5:1 g5:2 e5:1 c#5:2 -:1 f5:1 d5:1 f5:1 g5:1 bb5:1 d6:1 c#6:2 a5:1 e5:2 -:1 "
            "f5:1 a5:1 d6:1 c6:2 g5:1 bb5:1 a5:1 g5:1 f5:2 -:1 d6:1 bb5:1 g5:1 a5:1 g5:1 e5:1 f5:2 d5:1 c#5:1 e5:1 g5:1")
    loop = play.Loop(len(bars) * 3 * beat)
    for bar, chord in enumerate(bars):
        bass, *rest = chord.split(":")
        at = bar * 3 * beat
        loop.add(at, play.pluck(hertz(bass), 1.6), .5, -.1)
        loop.add(at, thud(62, .25), .16)
        for k in (1, 2):
            for note in rest:
                loop.add(at + k * beat, play.pluck(hertz(note), .7), .17, .35 * (-1) ** k)
            loop.add(at + k * beat, clack(2300, .05, k), .035, .4 * (-1) ** k)
    at = 0.0
    for token in tune.split():
        note, length = token.split(":")
        if note != "-":
            loop.add(at, play.pluck(hertz(note), 2.4), .42, .2)
            loop.add(at + .012, play.pluck(hertz(note) * 2.003, 1.4), .12, -.4)
        at += float(length) * beat
    loop.echo(beat * 1.5, .26)
    return loop.sound


SOUNDS = {f.__name__: f for f in (click001, click002, click003, charge001, win001, win003, coins001, chest001, music)}
LEVELS = {"click001": .5, "click003": .75, "charge001": .5, "coins001": .45, "win001": .6, "chest001": .6, "music": .36}

for name in sys.argv[1:] or SOUNDS:
    sound = SOUNDS[name]()
    sound = sound / np.abs(sound).max() * LEVELS.get(name, .7)
    channels = 1 if sound.ndim == 1 else 2
    subprocess.run(["sox", "-t", "raw", "-r", str(RATE), "-e", "signed", "-b", "16", "-c", str(channels), "-", "-C", "3", HERE / f"{name}.ogg"],
                   input=(sound * 32767).astype("<i2").tobytes(), check=True)
