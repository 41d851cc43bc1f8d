#!/usr/bin/env python3
"""Makes the videos of the sample story: ./film.py [NAME...]   (needs python3-numpy and ffmpeg)

Each function below gives the pictures of a loop, one after the other, as colours and how opaque they are. The file
holds both, one above the other: `separateAlpha="AlphaOnBottom"` in a layout.
"""
import subprocess
import sys
from pathlib import Path

import numpy as np

RATE = 25


def color(text):
    return np.array([int(text[i:i + 2], 16) for i in (1, 3, 5)], float)


DEEP, TEAL, MIST, CREAM = map(color, ("#122244", "#1f4e5f", "#7fb0b3", "#f6ead0"))


def step(value, at, width):
    """From 0 to 1 around that value."""
    t = np.clip((value - at) / width + .5, 0, 1)
    return t * t * (3 - 2 * t)


def paint(under, over, amount):
    return under + (over - under) * amount[..., None]


def flood():
    """The sea comes over the road to Hale from both sides, as far as the widest window sees."""
    width, height, seconds = 1440, 344, 4
    y, x = np.mgrid[0:height * 2, 0:width * 2] / 2.0  # each pixel is the mean of four
    near = (y + .5) / height  # 0 on the horizon, 1 at the reader's feet
    road = (20 + 420 * near ** 1.15) * width / 3000  # half of its width in pixels, the film being 3000 units wide
    across = (x - width / 2) / road
    side = np.sign(across)
    away = np.log(near + .05)
    for frame in range(RATE * seconds):
        turn = 2 * np.pi * frame / (RATE * seconds)
        rolling = 7 * away - turn
        edge = (.56 + .12 * np.sin(rolling + side) + .05 * np.sin(2 * rolling + 5 * away + 2 * side)
                + .03 * np.sin(turn + 23 * away * side))
        depth = np.abs(across) - edge  # of the water, in halves of the road
        crest = np.sin(3 * rolling + 1.6 * np.sin(.8 * across + 1) + .7 * np.sin(2.3 * across))
        sharp = .9 / road  # a pixel and a half
        water = paint(np.broadcast_to(TEAL, (*x.shape, 3)), DEEP, step(near, .45, 1.1))
        water = paint(water, MIST, .35 * step(crest, .72, .1) * step(depth, .25, .3))
        water = paint(water, CREAM, .55 * step(crest, .955, .03) * step(depth, .35, .3))
        trace = np.abs(depth - .13 - .04 * np.sin(9 * away + turn))
        water = paint(water, MIST, .7 * (1 - step(trace, .018, 2 * sharp)))
        water = paint(water, CREAM, 1 - step(depth, .045, 2 * sharp))
        opaque = step(depth, 0, 2 * sharp) * step(near, .03, .05)
        yield tuple(part.reshape(height, 2, width, 2, -1).mean(axis=(1, 3)) for part in (water, opaque * 255))


def main():
    videos = {"flood": flood}
    for name in sys.argv[1:] or videos:
        pictures = videos[name]()
        encoder = None
        for colors, opaque in pictures:
            picture = np.concatenate([colors, np.repeat(opaque, 3, axis=2)]).round().astype(np.uint8)
            if not encoder:
                size = f"{picture.shape[1]}x{picture.shape[0]}"
                encoder = subprocess.Popen(
                    ["ffmpeg", "-v", "error", "-y", "-f", "rawvideo", "-pix_fmt", "rgb24", "-s", size,
                     "-r", str(RATE), "-i", "-", "-vf", "scale=out_color_matrix=bt709", "-colorspace", "bt709",
                     "-c:v", "libx264", "-preset", "veryslow", "-tune", "animation", "-crf", "26",
                     "-pix_fmt", "yuv420p", "-movflags", "+faststart",
                     str(Path(__file__).parent.parent / "videos" / f"{name}.mp4")], stdin=subprocess.PIPE)
            encoder.stdin.write(picture.tobytes())
        encoder.stdin.close()
        if encoder.wait():
            sys.exit(f"{name} could not be encoded")


main()
