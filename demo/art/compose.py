#!/usr/bin/python3
"""Makes the sounds of the sample story: ./compose.py [NAME...]   (needs python3-numpy and sox)

Loops are rendered in a circle: what rings on past the end sounds at the beginning, so they have no seam.
"""
import subprocess
import sys
from pathlib import Path

import numpy as np

RATE = 44100
SEMITONES = {"c": 0, "d": 2, "e": 4, "f": 5, "g": 7, "a": 9, "b": 11}


def hertz(note):
    """The pitch of "d4", "f#3", "bb2"."""
    step = SEMITONES[note[0]] + note.count("#") - note[1:].count("b")
    return 440 * 2 ** ((step - 9) / 12 + int(note[-1]) - 4)


def span(seconds):
    return np.arange(int(seconds * RATE)) / RATE


def noise(seconds, seed, low, high, slope=1.0):
    """Noise between two frequencies that repeats without a seam."""
    count = int(seconds * RATE)
    spectrum = np.fft.rfft(np.random.default_rng(seed).standard_normal(count))
    f = np.fft.rfftfreq(count, 1 / RATE)
    shape = np.where((f > low) & (f < high), (np.maximum(f, 1) / 200) ** -slope, 0)
    out = np.fft.irfft(spectrum * shape, count)
    return out / np.abs(out).max()


class Loop:
    """A stretch of stereo sound bent into a circle."""

    def __init__(self, seconds):
        self.sound = np.zeros((int(seconds * RATE), 2))

    def add(self, at, mono, level, pan=0.0):
        index = (int(at * RATE) + np.arange(len(mono))) % len(self.sound)
        np.add.at(self.sound[:, 0], index, mono * level * np.sqrt((1 - pan) / 2))
        np.add.at(self.sound[:, 1], index, mono * level * np.sqrt((1 + pan) / 2))

    def echo(self, delay, level):
        """Each side answers on the other."""
        step = int(delay * RATE)
        wet = sum(np.roll(self.sound[:, ::-1] if k % 2 else self.sound, step * k, axis=0) * level ** k for k in range(1, 6))
        self.sound = self.sound + wet


def pluck(pitch, seconds=3.2):
    """Something between a kalimba and a music box."""
    t = span(seconds)
    out = sum(level * np.sin(2 * np.pi * pitch * ratio * t) * np.exp(-t * decay)
              for ratio, level, decay in ((1, 1, 1.7), (2.0, .22, 3.2), (3.01, .10, 5), (5.4, .07, 14)))
    return out * np.minimum(1, t / .003) * np.minimum(1, (seconds - t) / .1)


def pad(pitch, seconds):
    """A soft choir of slightly different strings."""
    t = span(seconds)
    out = sum(np.sin(2 * np.pi * pitch * h * (1 + d) * t + k) / h ** 1.7
              for k, d in enumerate((-.0021, .0004, .0026)) for h in (1, 2, 3, 4))
    return out / 5 * np.sin(np.pi * np.minimum(1, t / seconds)) ** .8


def bell_tone(pitch, seconds):
    t = span(seconds)
    out = sum(level * np.sin(2 * np.pi * pitch * ratio * t + ratio) * np.exp(-t * decay) for ratio, level, decay in
              ((.5, .6, .45), (1, 1, .7), (1.183, .55, .9), (1.506, .35, 1.3), (2, .6, 1.5), (2.514, .25, 2.3), (2.662, .2, 2.6), (3.011, .2, 3), (4.166, .15, 5)))
    return out / 3 * np.minimum(1, t / .002) * np.minimum(1, (seconds - t) / .3)


def song(chords, melody, beat, bright):
    """Chords of four beats each, broken upwards, with a slow melody above."""
    loop = Loop(len(chords) * 4 * beat)
    for bar, chord in enumerate(chords):
        start = bar * 4 * beat
        notes = chord.split()
        for note in notes[:3]:
            loop.add(start - beat * .4, pad(hertz(note), 5 * beat), .16, 0)
        order = (0, 2, 1, 3, 2, 1, 3, 2)
        for k, which in enumerate(order):
            loop.add(start + k * beat / 2, pluck(hertz(notes[which]) * 2), .13 + .04 * (k % 4 == 0), -.5 + k / 8)
    at = 0.0
    for token in melody.split():
        note, length = token.split(":")
        if note != "-":
            loop.add(at, pluck(hertz(note), 4.2), .30 * bright, .25)
        at += float(length) * beat
    loop.echo(beat * .75, .36)
    return loop.sound


def music_evening():
    return song(["d3 a3 d4 f4", "bb2 f3 bb3 d4", "f3 c4 f4 a4", "c3 g3 c4 e4", "d3 a3 d4 f4", "g2 d3 g3 bb3", "bb2 f3 bb3 d4", "a2 e3 a3 c#4"],
                "a4:2 f4:1 g4:1 a4:3 -:1 c5:2 a4:1 f4:1 g4:3 -:1 a4:2 f4:1 d4:1 bb4:2 a4:1 g4:1 f4:2 d4:2 e4:3 -:1", .82, 1)


def music_deep():
    loop = Loop(32)
    for bar, (root, fifth, third) in enumerate((("d2", "a2", "f3"), ("d2", "bb2", "f3"), ("c2", "g2", "eb3"), ("d2", "a2", "e3"))):
        for k, note in enumerate((root, fifth, third)):
            loop.add(bar * 8 - 2, pad(hertz(note), 12), .34 - .07 * k, (k - 1) * .5)
    for at, note in ((1, "a5"), (3.5, "f5"), (9, "bb5"), (12.25, "a5"), (17, "g5"), (19, "eb5"), (25, "e5"), (27.5, "a5"), (28.2, "d6")):
        loop.add(at, pluck(hertz(note), 4), .13, np.sin(at) * .8)
    loop.sound += np.stack([noise(32, s, 60, 420, 1.2) for s in (1, 2)], 1) * .05
    loop.echo(.9, .45)
    return loop.sound


def music_morning():
    return song(["f3 c4 f4 a4", "c3 g3 c4 e4", "d3 a3 d4 f4", "bb2 f3 bb3 d4", "f3 c4 f4 a4", "c3 g3 c4 e4", "bb2 f3 bb3 d4", "c3 g3 c4 e4"],
                "a4:1 c5:1 f5:2 e5:2 c5:2 d5:1 c5:1 a4:2 bb4:1 a4:1 g4:2 a4:1 c5:1 f5:2 g5:2 e5:2 f5:2 d5:2 c5:3 -:1", .68, 1.1)


def music_memory():
    """Marta's song as a music box has it, with the end that she forgot."""
    beat, loop = .62, Loop(32 * .62)
    for bar, chord in enumerate(("d3 a3 f4", "f3 c4 a4", "g3 d4 bb4", "a3 e4 c#5", "d3 a3 f4", "f3 c4 a4", "bb2 f3 d4", "d3 a3 f4")):
        notes = chord.split()
        for k, note in enumerate(notes):
            loop.add(bar * 4 * beat - .4, pad(hertz(note), 5 * beat), .09, (k - 1) * .4)
        for k, which in enumerate((0, 1, 2, 1)):
            loop.add((bar * 4 + k) * beat, pluck(hertz(notes[which]) * 2), .11, -.4 + k / 5)
    at = 0.0
    for token in "a5:2 f5:1 g5:1 a5:3 -:1 c6:2 a5:1 f5:1 g5:3 -:1 a5:2 f5:1 g5:1 a5:3 -:1 a5:1 d6:1 f6:1 a6:1 d6:3 -:1".split():
        note, length = token.split(":")
        if note != "-":
            loop.add(at, pluck(hertz(note), 3.6), .3, .2)
        at += float(length) * beat
    loop.echo(beat / 2, .3)
    return loop.sound


def rain():
    """On a roof, with a gutter somewhere."""
    seconds = 16
    loop = Loop(seconds)
    loop.sound += np.stack([noise(seconds, s, 500, 11000, .55) for s in (31, 32)], 1) * .3 + noise(seconds, 33, 90, 500, 1)[:, None] * .1
    rng = np.random.default_rng(34)
    for at in rng.random(260) * seconds:
        d = span(.05)
        loop.add(at, np.sin(2 * np.pi * (700 + rng.random() * 2400) * (d + 3 * d * d)) * np.exp(-d * 110), .05 + .1 * rng.random(), rng.random() * 1.8 - .9)
    return loop.sound


def waves():
    seconds = 24
    t = span(seconds)
    out = np.zeros((len(t), 2))
    for seed, turns, phase in ((1, 3, 0), (2, 4, 2.1), (3, 5, 4)):
        swell = .08 + (.5 + .5 * np.sin(2 * np.pi * turns * t / seconds + phase)) ** 2.4
        both = noise(seconds, seed, 90, 15000, 1.05)
        out += np.stack([both * swell, np.roll(both, 700) * np.roll(swell, 9000)], 1)
    return out * .5 + noise(seconds, 9, 40, 240, .6)[:, None] * .12


def hollow():
    """Wind over wet sand, and now and then a drop."""
    seconds = 20
    t = span(seconds)
    gusts = .45 + .3 * np.sin(2 * np.pi * 2 * t / seconds) + .2 * np.sin(2 * np.pi * 5 * t / seconds + 1)
    loop = Loop(seconds)
    loop.sound += np.stack([noise(seconds, s, 180, 900, 1.3) * gusts for s in (4, 5)], 1) * .5
    rng = np.random.default_rng(6)
    for at in rng.random(11) * seconds:
        d = span(.16)
        pitch = 900 + rng.random() * 900
        loop.add(at, np.sin(2 * np.pi * pitch * (d + 2.2 * d * d)) * np.exp(-d * 38), .16, rng.random() * 1.6 - .8)
    loop.echo(.23, .42)
    return loop.sound


def bell():
    out = bell_tone(196, 6)
    out[:2000] += noise(2000 / RATE, 3, 800, 6000, .3) * np.exp(-np.arange(2000) / 300) * .3
    return out


def click():
    t = span(.22)
    tick = lambda at, pitch: np.where(t >= at, np.sin(2 * np.pi * pitch * (t - at)) * np.exp(-np.maximum(0, t - at) * 90), 0)
    return tick(0, 1900) + .7 * tick(.07, 1300) + .25 * tick(.07, 240)


def ratchet(times, seconds, seed):
    """Iron teeth that fall into place, one after the other."""
    out = np.zeros(int(seconds * RATE))
    rng = np.random.default_rng(seed)
    for k, at in enumerate(times):
        t = span(.16)
        pitch = (620 if k % 4 else 470) * (1 + .03 * rng.standard_normal())
        tooth = (np.sin(2 * np.pi * pitch * t) + .6 * np.sin(2 * np.pi * pitch * 2.71 * t) + .3 * np.sin(2 * np.pi * 140 * t)) * np.exp(-t * 46)
        tooth[:300] += noise(300 / RATE, seed + k, 1500, 9000, .2) * np.exp(-np.arange(300) / 70) * .5
        out[int(at * RATE):][:len(t)] += (tooth * (.8 + .2 * rng.random()))[:len(out) - int(at * RATE)]
    return out


def crank():
    """As long as the game in which it is turned."""
    t = span(5)
    wheel = noise(5, 51, 60, 320, .9)[:len(t)] * (.6 + .4 * np.sin(2 * np.pi * 2.1 * t)) * np.minimum(1, t / .2) * np.minimum(1, (5 - t) / .2)
    return ratchet(np.arange(.05, 4.8, .119), 5, 52) + .35 * wheel


def run_down():
    """The clockwork grows slow, sighs, and goes on only just."""
    at, times = .05, []
    while at < 2.6:
        times.append(at)
        at += .09 + .11 * at ** 1.5
    t = span(3)
    sigh = noise(3, 61, 80, 700, 1.1)[:len(t)] * np.exp(-((t - 1.5) / .8) ** 2)
    return ratchet(times, 3, 62) * np.linspace(1, .45, len(t)) + .3 * sigh


def peal():
    """Nine strokes, one for each beat of the game in which the great bell is rung."""
    out = np.zeros(int(17.5 * RATE))
    for k in range(9):
        tone = bell_tone(196, 4.6)
        tone[:2000] += noise(2000 / RATE, 3, 800, 6000, .3) * np.exp(-np.arange(2000) / 300) * .3
        out[int((2.535 + 1.279 * k) * RATE):][:len(tone)] += tone
    return out


def squeak():
    """Old wood under a foot, or under a chair."""
    t = span(.55)
    pitch = 330 + 210 * np.sin(np.pi * t / .55) ** 2 + 26 * np.sin(2 * np.pi * 31 * t)
    phase = 2 * np.pi * np.cumsum(pitch) / RATE
    wood = sum(np.sin(phase * h) / h ** .9 for h in range(1, 9)) * (.55 + .45 * np.sin(2 * np.pi * 31 * t))
    return wood * np.sin(np.pi * t / .55) ** .6 + .2 * noise(.55, 24, 200, 2500, .8)[:len(t)] * np.sin(np.pi * t / .55)


def splash():
    t = span(.9)
    return noise(.9, 12, 300, 7000, .6) * (np.exp(-t * 9) + .4 * np.exp(-((t - .22) / .07) ** 2)) * np.minimum(1, t / .004)


def chime():
    out = np.zeros(int(2.6 * RATE))
    for k, note in enumerate(("a5", "d6", "f6", "a6")):
        tone = pluck(hertz(note), 2.2)
        out[int(k * .09 * RATE):][:len(tone)] += tone * .6
    return out


def surge():
    t = span(4)
    return noise(4, 15, 50, 3000, .9) * np.sin(np.pi * t / 4) ** 2.2 + .4 * noise(4, 16, 30, 120, .2) * np.sin(np.pi * t / 4) ** 2


def thunder():
    t = span(4.5)
    rolls = sum(level * np.exp(-((t - at) / width) ** 2) for at, level, width in ((.25, 1, .16), (.8, .7, .4), (1.7, .5, .6), (2.8, .25, .7)))
    return noise(4.5, 41, 25, 260, .7)[:len(t)] * rolls + .15 * noise(4.5, 42, 200, 2500, .9)[:len(t)] * np.exp(-((t - .22) / .1) ** 2)


def gulls():
    out = np.zeros(int(3.2 * RATE))
    for at, pitch, length in ((0, 1250, .36), (.5, 1320, .3), (.9, 1280, .42), (2.1, 1000, .5)):
        t = span(length)
        glide = pitch * (1 + .22 * np.sin(np.pi * t / length) - .25 * t / length)
        phase = 2 * np.pi * np.cumsum(glide) / RATE
        cry = sum(np.sin(phase * h) / h for h in (1, 2, 3, 4)) * np.sin(np.pi * t / length) ** .7
        out[int(at * RATE):][:len(t)] += cry * (.25 if at < 2 else .12)
    return out


def sung(notes, breath, harmonics):
    """A tune on one breath: (pitch, seconds) with a little glide and vibrato."""
    pitches = np.concatenate([np.full(int(s * RATE), hertz(n)) for n, s in notes])
    smooth = np.ones(2600) / 2600
    pitches = np.convolve(np.pad(pitches, 1300, mode="edge"), smooth, "valid")[:len(pitches)]
    t = np.arange(len(pitches)) / RATE
    phase = 2 * np.pi * np.cumsum(pitches * (1 + .006 * np.sin(2 * np.pi * 5.2 * t) * np.minimum(1, t))) / RATE
    tone = sum(level * np.sin(phase * (k + 1)) for k, level in enumerate(harmonics))
    edges = np.ones(len(t))
    at = 0
    for _, seconds in notes:
        start, at = at, at + int(seconds * RATE)
        edges[start:at] *= np.minimum(1, .35 + np.arange(at - start) / 4000)
    edges = np.convolve(np.pad(edges, 600, mode="edge"), np.hanning(1201) / 600, "valid")[:len(t)]
    envelope = np.minimum(1, t / .12) * np.minimum(1, (t[-1] - t) / .5) * edges
    return (tone + breath * noise(len(t) / RATE + .001, 20, 500, 5000, .5)[:len(t)]) * envelope


def hum():
    return sung([("a3", .9), ("f3", .45), ("g3", .45), ("a3", 1.3), ("c4", .9), ("a3", .45), ("f3", .45), ("g3", 1.5)], .02,
                (1, .5, .3, .1, .05))


def song_end():
    """The four notes, sung by a girl."""
    return sung([("a4", .5), ("d5", .5), ("f5", .5), ("a5", 1.5)], .03, (1, .3, .12, .05))


def whistle():
    return sung([("a5", .5), ("c6", .25), ("f6", .6), ("e6", .3), ("c6", .8)], .06, (1, .04))


SOUNDS = {f.__name__.replace("_", "-"): f for f in (
    music_evening, music_deep, music_morning, waves, hollow, bell, click, squeak, splash, chime, surge, gulls, hum, whistle,
    music_memory, rain, thunder, song_end, crank, run_down, peal)}
LEVELS = {"music-evening": .55, "music-deep": .4, "music-morning": .55, "waves": .4, "hollow": .4, "click": .5, "squeak": .22, "gulls": .3, "hum": .19,
          "whistle": .17, "chime": .5, "splash": .45, "surge": .6, "music-memory": .5, "rain": .3, "thunder": .7, "song-end": .2, "crank": .3, "run-down": .35, "peal": .5}


def main():
    folder = Path(__file__).resolve().parent.parent / "sounds"
    folder.mkdir(exist_ok=True)
    for name in sys.argv[1:] or SOUNDS:
        sound = SOUNDS[name]()
        sound = sound / np.abs(sound).max() * LEVELS.get(name, .7)
        channels = 1 if sound.ndim == 1 else 2
        subprocess.run(["sox", "-t", "raw", "-r", str(RATE), "-e", "signed", "-b", "16", "-c", str(channels), "-",
                        "-C", "3", folder / f"{name}.ogg"], input=(sound * 32767).astype("<i2").tobytes(), check=True)


if __name__ == "__main__":
    main()
