#!/usr/bin/env python3
"""Draws the pictures of the sample story: ./draw.py [NAME...]

Each function below returns an SVG drawing; rsvg-convert, cwebp and convert turn it into ../pictures/NAME.webp,
or into a banner that the server shows. The
backgrounds are wide enough for a landscape window; a phone held upright sees their middle quarter.
"""
import math
import random
import re
import subprocess
import sys
from pathlib import Path

W, H = 3000, 1280
MID = W // 2

INK, NIGHT, DEEP, TEAL, MIST = "#070b1c", "#0d1533", "#16294d", "#1f4e5f", "#7fb0b3"
CREAM, AMBER, EMBER = "#f6ead0", "#ffb65c", "#e4663a"


def svg(width, height, *parts, defs=""):
    body = "\n".join(parts)
    return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{width}" height="{height}" '
            f'viewBox="0 0 {width} {height}"><defs>{defs}</defs>\n{body}\n</svg>')


def linear(name, *stops, across=False):
    end = 'x2="1" y2="0"' if across else 'x2="0" y2="1"'
    return f'<linearGradient id="{name}" x1="0" y1="0" {end}>{_stops(stops)}</linearGradient>'


def radial(name, *stops, **place):
    where = " ".join(f'{k}="{v}"' for k, v in place.items())
    return f'<radialGradient id="{name}" {where}>{_stops(stops)}</radialGradient>'


def _stops(stops):
    return "".join(f'<stop offset="{at}" stop-color="{color}" stop-opacity="{alpha}"/>'
                   for at, color, alpha in ((s + (1,))[:3] for s in stops))


def rect(x, y, w, h, fill, more=""):
    return f'<rect x="{x}" y="{y}" width="{w}" height="{h}" fill="{fill}" {more}/>'


def circle(x, y, r, fill, more=""):
    return f'<circle cx="{x}" cy="{y}" r="{r}" fill="{fill}" {more}/>'


def path(d, fill="none", more=""):
    return f'<path d="{d}" fill="{fill}" {more}/>'


def line(d, color, width, more=""):
    return path(d, "none", f'stroke="{color}" stroke-width="{width}" stroke-linecap="round" '
                           f'stroke-linejoin="round" {more}')


def ridge(seed, base, height, step=90, width=W, bottom=H):
    """A soft skyline from the left edge to the right one, closed at the bottom."""
    rng = random.Random(seed)
    points = [(x, base - rng.random() * height) for x in range(-step, width + 2 * step, step)]
    d = f"M{points[0][0]},{bottom} L{points[0][0]},{points[0][1]:.0f} "
    for (x0, y0), (x1, y1) in zip(points, points[1:]):
        d += f"C{x0 + step / 2:.0f},{y0:.0f} {x1 - step / 2:.0f},{y1:.0f} {x1},{y1:.0f} "
    return d + f"L{points[-1][0]},{bottom} Z"


def stars(seed, count, floor):
    rng = random.Random(seed)
    out = []
    for _ in range(count):
        y = rng.random() ** 1.6 * floor
        out.append(circle(f"{rng.random() * W:.0f}", f"{y:.0f}", f"{0.8 + rng.random() * 1.9:.1f}", CREAM,
                          f'opacity="{(0.25 + rng.random() * 0.75) * (1 - y / floor):.2f}"'))
    return "".join(out)


def moon(x, y, r):
    return (circle(x, y, r * 5, "url(#halo)") + circle(x, y, r, CREAM) +
            circle(x - r * .3, y - r * .2, r * .17, "#e6d5b3") + circle(x + r * .25, y + r * .3, r * .25, "#e9d9b8") +
            circle(x + r * .35, y - r * .4, r * .1, "#e6d5b3"))


HALO = radial("halo", (0, CREAM, .5), (.2, CREAM, .22), (.5, MIST, .07), (1, MIST, 0))


# ---------------------------------------------------------------- skies and sea

def sky_dusk():
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), stars(1, 340, 620),
               f'<ellipse cx="{MID + 260}" cy="850" rx="1100" ry="330" fill="url(#sun)"/>',
               defs=linear("sky", (0, "#0c1230"), (.28, "#1d2b5a"), (.47, "#5a4470"), (.6, "#c46a5c"), (.67, "#f5b06a"),
                           (1, "#f5b06a")) +
               radial("sun", (0, "#ffe0a0", .85), (.35, "#ffb76b", .4), (1, "#ff9a60", 0)))


def sky_night():
    rng = random.Random(5)
    band = "".join(circle(f"{x:.0f}", f"{560 - x * .2 + rng.gauss(0, 46):.0f}", f"{.6 + rng.random():.1f}", CREAM,
                          f'opacity="{rng.random() * .5:.2f}"') for x in (rng.random() * W for _ in range(540)))
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), band, stars(2, 520, 640), moon(MID + 215, 215, 56),
               defs=linear("sky", (0, "#060a1b"), (.26, "#0f2145"), (.45, "#20506a"), (.51, "#3b7580"), (1, "#3b7580")) + HALO)


def sky_storm():
    """Heavy clouds with the last light below them."""
    rng = random.Random(12)
    banks = ""
    for row in range(7):
        y, size = 60 + row * 78, 1.5 - row * .13
        for _ in range(26):
            x, puff = rng.random() * (W + 400) - 200, (70 + rng.random() * 90) * size
            banks += f'<ellipse cx="{x:.0f}" cy="{y + rng.gauss(0, 22):.0f}" rx="{puff * 2.1:.0f}" ry="{puff * .52:.0f}" fill="{rng.choice(["#141b33", "#1d2742", "#2a3550", "#202c49"])}" opacity=".5"/>'
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), f'<g filter="url(#soft)">{banks}</g>',
               defs=linear("sky", (0, "#10162b"), (.34, "#2b3653"), (.5, "#5d6a80"), (.56, "#8d8f92"), (1, "#6f7d88")) +
               '<filter id="soft" x="-5%" y="-5%" width="110%" height="110%"><feGaussianBlur stdDeviation="22 9"/></filter>')


def rain():
    """Falls through the scene for ever: seamless from side to side and from top to bottom."""
    width, height = 512, 1024
    rng = random.Random(6)
    drops = ""
    for _ in range(130):
        x, y, long = rng.random() * width, rng.random() * height, 40 + rng.random() * 70
        drop = f'stroke-width="{1.2 + rng.random() * 1.6:.1f}" opacity="{.15 + rng.random() * .4:.2f}"'
        drops += "".join(f'<path d="M{x + dx:.0f},{y + dy:.0f} l{-long * .12:.1f},{long:.0f}" stroke="#cfe0ee" stroke-linecap="round" {drop}/>'
                         for dx in (-width, 0, width) for dy in (-height, 0, height))
    return svg(width, height, drops)


def sky_dawn():
    rays = "".join(path(f"M{MID + 90},850 L{MID + 90 + 1900 * math.cos(a):.0f},{850 - 1900 * math.sin(a):.0f} "
                        f"L{MID + 90 + 1900 * math.cos(a + .09):.0f},{850 - 1900 * math.sin(a + .09):.0f} Z",
                        "#fff2cf", 'opacity=".09"') for a in (i * .21 + .07 for i in range(15)))
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), stars(3, 60, 300), rays,
               f'<ellipse cx="{MID + 90}" cy="850" rx="1200" ry="520" fill="url(#sun)"/>',
               circle(MID + 90, 842, 74, "#fff6dc"),
               defs=linear("sky", (0, "#2f4c7e"), (.3, "#7f86a8"), (.5, "#eaa98d"), (.66, "#ffdca0"), (1, "#ffdca0")) +
               radial("sun", (0, "#fff0c4", .95), (.3, "#ffd592", .5), (1, "#ffb983", 0)))


MARGIN = 200


def clouds():
    """Seamless from side to side, so that it can drift for ever. The blur needs the margins, which are cut off."""
    width, height = 2048, 420
    rng = random.Random(11)
    parts = []
    for _ in range(15):
        x, y, size = rng.random() * width, 60 + rng.random() * 300, .5 + rng.random()
        puffs = [(dx * 62 * size, -abs(rng.gauss(0, 13)) * size, (20 + rng.random() * 22) * size * (1 - abs(dx) / 5))
                 for dx in range(-4, 5)]
        alpha = .1 + .22 * rng.random()
        for shift in (-width, 0, width):
            shapes = "".join(f'<ellipse cx="{x + shift + px:.0f}" cy="{y + py:.0f}" rx="{r * 2.3:.0f}" ry="{r * .62:.0f}"/>'
                             for px, py, r in puffs)
            parts.append(f'<g fill="#e9d5cf" opacity="{alpha:.2f}" filter="url(#soft)">{shapes}</g>')
    return svg(width + 2 * MARGIN, height, f'<g transform="translate({MARGIN})">{"".join(parts)}</g>',
               defs=f'<filter id="soft" filterUnits="userSpaceOnUse" x="{-MARGIN}" y="0" width="{width + 2 * MARGIN}" '
                    'height="420"><feGaussianBlur stdDeviation="14 5"/></filter>')


def sea(surface, deep, glow, seed):
    rng = random.Random(seed)
    parts = [rect(0, 0, W, 460, "url(#sea)")]
    for _ in range(170):
        y = 6 + rng.random() ** 1.7 * 440
        length = 24 + y * .5 * rng.random()
        x = MID + 130 + rng.gauss(0, 190 + y * .9)
        parts.append(rect(f"{x - length / 2:.0f}", f"{y:.0f}", f"{length:.0f}", f"{1.6 + y / 100:.1f}", glow,
                          f'rx="2" opacity="{max(.05, .6 - abs(x - MID - 130) / 900):.2f}"'))
    return svg(W, 460, *parts, defs=linear("sea", (0, surface), (1, deep)))


def sea_dusk():
    return sea("#8a5a6c", "#141d42", "#ffd49a", 21)


def sea_dawn():
    return sea("#d9a58f", "#2d5673", "#fff0c8", 22)


# ---------------------------------------------------------------- places

def lighthouse_shape(x, foot, scale, lit=True):
    """The tower, its foot at (x, foot)."""
    def p(dx, dy):
        return f"{x + dx * scale:.1f},{foot - dy * scale:.1f}"
    bands = "".join(path(f"M{p(-62 + i * 8.5, 70 + i * 118)} L{p(62 - i * 8.5, 70 + i * 118)} "
                         f"L{p(62 - i * 8.5 - 4.3, 130 + i * 118)} L{p(-62 + i * 8.5 + 4.3, 130 + i * 118)} Z", "#a8433b")
                    for i in range(4))
    glow = circle(x, foot - 585 * scale, 260 * scale, "url(#lamp)") if lit else ""
    return "".join([
        path(f"M{p(-70, -20)} L{p(70, -20)} L{p(34, 535)} L{p(-34, 535)} Z", "#e9dcc6"), bands,
        path(f"M{p(8, -20)} L{p(70, -20)} L{p(34, 535)} L{p(6, 535)} Z", "#1a1c3c", 'opacity=".45"'),
        path(f"M{p(-12, 0)} L{p(-12, 40)} Q{p(0, 56)} {p(12, 40)} L{p(12, 0)} Z", "#221d33"),
        circle(*p(0, 300).split(","), 8 * scale, "#ffcf85"),
        path(f"M{p(-52, 535)} L{p(52, 535)} L{p(46, 552)} L{p(-46, 552)} Z", "#241f38"),
        path(f"M{p(-27, 552)} L{p(27, 552)} L{p(27, 618)} L{p(-27, 618)} Z", "#ffd98f" if lit else "#33405e"),
        "".join(line(f"M{p(dx, 552)} L{p(dx, 618)}", "#241f38", 3 * scale) for dx in (-27, -9, 9, 27)),
        path(f"M{p(-36, 618)} L{p(36, 618)} Q{p(20, 652)} {p(0, 660)} Q{p(-20, 652)} {p(-36, 618)} Z", "#241f38"),
        line(f"M{p(0, 658)} L{p(0, 690)}", "#241f38", 4 * scale), glow])


LAMP = radial("lamp", (0, "#fff0c0", .95), (.12, AMBER, .6), (.4, AMBER, .16), (1, AMBER, 0))


def rock():
    """The island with the tower, over transparent sea and sky."""
    rng = random.Random(8)
    cliff = (f"M{MID - 700},1280 C{MID - 560},1120 {MID - 480},1010 {MID - 330},960 C{MID - 250},930 {MID - 190},880 {MID - 60},872 "
             f"L{MID + 190},866 C{MID + 290},880 {MID + 330},940 {MID + 420},990 C{MID + 560},1060 {MID + 650},1180 {MID + 760},1280 Z")
    steps = "".join(path(f"M{MID - 80 - i * 27},{880 + i * 40} l{64 + i * 8},0 l{-8 - i},{14 + i} l{-70 - i * 9},0 Z", "#c98a6c",
                         f'opacity="{.75 - i * .07:.2f}"') for i in range(9))
    cracks = "".join(line(f"M{x:.0f},{y:.0f} l{rng.gauss(0, 26):.0f},{30 + rng.random() * 60:.0f}", "#0f1430", 5, 'opacity=".5"')
                     for x, y in ((MID + rng.gauss(0, 260), 960 + rng.random() * 250) for _ in range(34)))
    house = (path(f"M{MID - 250},905 l0,-92 l150,0 l0,80 Z", "#c9b8a6") + path(f"M{MID - 268},818 l93,-62 l92,62 Z", "#6d3038") +
             path(f"M{MID - 175},893 l0,-80 l75,0 l0,77 Z", "#1a1c3c", 'opacity=".35"') +
             rect(MID - 222, 838, 30, 34, "#ffcf85") + rect(MID - 150, 838, 26, 34, "#ffcf85", 'opacity=".8"'))
    return svg(W, H, house, lighthouse_shape(MID + 90, 880, .95),
               path(cliff, "url(#cliff)"),
               path(f"M{MID - 330},960 C{MID - 250},930 {MID - 190},880 {MID - 60},872 L{MID + 190},866 C{MID + 120},900 {MID - 120},906 {MID - 330},960 Z",
                    "#d98f68", 'opacity=".55"'), cracks, steps,
               defs=linear("cliff", (0, "#4b3a5a"), (.4, "#262449"), (1, "#0c1230")) + LAMP)


def tower_door():
    """The foot of the tower: a door, a hook for the lamp, a paper with the tides."""
    rng = random.Random(19)
    left, right = MID - 640, MID + 640
    stones = ""
    for row in range(17):
        for col in range(-6, 7):
            # Farther from the middle the round wall shows them narrower.
            a, b = ((col + (row % 2) * .5 + k) / 6.6 for k in (-.5, .5))
            x0, x1 = (MID + 640 * math.sin(max(-1, min(1, v)) * math.pi / 2) for v in (a, b))
            if x1 - x0 > 12:
                stones += rect(f"{x0 + 3:.0f}", row * 64 + 3, f"{x1 - x0 - 6:.0f}", 58, "#ffffff", f'rx="7" opacity="{.02 + rng.random() * .1:.2f}"')
    x = MID - 130
    door = (path(f"M{x - 172},1060 L{x - 172},560 Q{x - 160},372 {x},364 Q{x + 160},372 {x + 172},560 L{x + 172},1060 Z", "#5d5566") +
            path(f"M{x - 140},1060 L{x - 140},566 Q{x - 130},404 {x},396 Q{x + 130},404 {x + 140},566 L{x + 140},1060 Z", "url(#planks)") +
            "".join(line(f"M{x + dx},{400 + abs(dx) ** 2 / 130:.0f} L{x + dx},1060", "#17362f", 4, 'opacity=".7"') for dx in (-94, -47, 0, 47, 94)) +
            "".join(line(f"M{x - 138},{y} L{x + 40},{y} m-14,-12 q20,12 0,24", "#20202f", 13) for y in (600, 920)) +
            circle(x + 104, 770, 17, "#e3ad63") + circle(x + 104, 770, 8, "#8a5430") +
            path(f"M{x - 62},520 a62,62 0 0 1 124,0 Z", "url(#light)") + line(f"M{x},520 L{x},460 M{x},520 L{x - 44},478 M{x},520 L{x + 44},478 M{x - 66},520 L{x + 66},520", "#20202f", 7) +
            rect(x - 200, 1050, 400, 34, "#7d7484", 'rx="5"') + rect(x - 230, 1080, 460, 40, "#5d5566", 'rx="5"'))
    hook = (line(f"M{MID + 226},366 L{MID + 226},452 M{MID + 226},380 L{MID + 146},380 M{MID + 226},436 L{MID + 170},380", "#191826", 11) +
            line(f"M{MID + 150},380 q-16,4 -14,20 q8,16 24,4", "#191826", 8))
    paper = (path(f"M{MID + 92},680 l132,-8 l6,176 l-134,5 Z", "#f6ead0") + circle(MID + 158, 690, 7, "#a8433b") +
             "".join(line(f"M{MID + 112},{722 + i * 22} l{92 - (i % 3) * 14},-5", "#6d6473", 4, 'opacity=".75"') for i in range(5)))
    boots = "".join(path(f"M{bx},1060 l0,-78 l38,0 l2,46 q34,6 34,32 Z", "#a8433b") + rect(bx - 2, 978, 42, 12, "#c9645a", 'rx="4"') for bx in (MID + 206, MID + 262))
    return svg(W, H, path(f"M{left},0 L{right},0 L{right + 22},1090 L{left - 22},1090 Z", "url(#wall)"), stones,
               rect(left - 4, 0, right - left + 8, 216, "#a8433b", 'opacity=".9"'), rect(left, 204, right - left, 12, "#6d2a37", 'opacity=".6"'),
               path(f"M{left},0 L{right},0 L{right + 22},1090 L{left - 22},1090 Z", "url(#round)"), door, hook, paper,
               path(ridge(51, 1084, 22, 170), "url(#ground)"), boots,
               defs=linear("wall", (0, "#d9ccc0"), (1, "#b3a59d")) + linear("planks", (0, "#2f7a68"), (1, "#1d4f47")) +
               radial("light", (0, "#fff0c0"), (1, AMBER), cx=.5, cy=1, r=1) + linear("ground", (0, "#4b3a5a"), (1, "#0c1230")) +
               linear("round", (0, "#0d1230", .85), (.22, "#0d1230", .28), (.45, "#0d1230", 0), (.7, "#0d1230", .3), (1, "#0d1230", .9), across=True))


def grass():
    rng = random.Random(4)
    blades = []
    for _ in range(820):
        x = rng.random() * W
        tall = 40 + rng.random() * 130 * (0.45 + .55 * min(1, abs(x - MID) / 420))
        lean = rng.gauss(18, 24)
        blades.append(path(f"M{x - 5:.0f},300 Q{x + lean * .3:.0f},{300 - tall * .6:.0f} {x + lean:.0f},{300 - tall:.0f} "
                           f"Q{x + lean * .5 + 4:.0f},{300 - tall * .5:.0f} {x + 5:.0f},300 Z", rng.choice(["#0a0e24", "#0e1430", "#131a3a"])))
    return svg(W, 300, *blades)


def beam():
    return svg(1500, 420, path("M0,204 L1500,0 L1500,420 L0,216 Z", "url(#beam)"),
               defs=linear("beam", (0, "#fff0c0", .8), (.25, AMBER, .34), (1, AMBER, 0), across=True))


def lamp_room():
    """Inside the lantern at the top of the tower, the great lens in the middle; clockwork.py makes what turns below it."""
    panes = []
    for i in range(-8, 9):
        x0, x1 = MID + i * 190 - 84, MID + i * 190 + 84
        panes.append(path(f"M{x0},830 L{x0},250 Q{(x0 + x1) / 2},150 {x1},250 L{x1},830 Z", "url(#night)"))
        panes.append(line(f"M{x0},540 L{x1},540", "#1b1a33", 10))
    rings = "".join(f'<ellipse cx="{MID}" cy="590" rx="{178 - i * 17}" ry="{262 - i * 25}" fill="none" stroke="{c}" '
                    f'stroke-width="{9 - i * .5}" opacity="{.35 + i * .06:.2f}"/>'
                    for i, c in zip(range(10), ["#ffe7b5", "#ffc978"] * 5))
    hooks = "".join(line(f"M{x},150 L{x},192 q1,16 12,14 q9,-3 8,-13", "#b0703f", 6) for x in (MID + 35, MID + 125, MID + 215))
    return svg(W, H, rect(0, 0, W, H, "#231e36"), *panes, rect(0, 0, W, 170, "#17142a"), hooks,
               path(f"M0,830 L{W},830 L{W},1280 L0,1280 Z", "url(#floor)"),
               rect(0, 815, W, 26, "#4a3550"),
               circle(MID, 590, 760, "url(#lamp)"),
               path(f"M{MID - 250},900 L{MID + 250},900 L{MID + 210},1110 L{MID - 210},1110 Z", "#3a2637"),
               path(f"M{MID - 200},862 L{MID + 200},862 L{MID + 232},905 L{MID - 232},905 Z", "#b0703f"),
               f'<ellipse cx="{MID}" cy="590" rx="186" ry="272" fill="url(#glass)"/>', rings,
               circle(MID, 590, 46, "#fffbe8"),
               path(f"M{MID - 120},330 Q{MID},250 {MID + 120},330 Z", "#b0703f"),
               defs=linear("night", (0, "#0d1738"), (.7, "#2b4f6e"), (1, "#a56a62")) + linear("floor", (0, "#5a3a44"), (1, "#1a1428")) + LAMP +
               radial("glass", (0, "#fff3c9", .95), (.5, "#ffcb7a", .6), (1, "#c97b3d", .5)))


def sea_road():
    """The bottom of the sea, laid bare: sand, pools full of moon, the ribs of a ship."""
    rng = random.Random(31)
    pools = ""
    for _ in range(58):
        y = 726 + rng.random() ** 1.3 * 528
        x, rx = rng.random() * W, 24 + (y - 670) * .3 * (0.4 + rng.random())
        if abs(x - MID) < (y - 600) * .55 + rx: continue
        pools += (f'<ellipse cx="{x:.0f}" cy="{y:.0f}" rx="{rx:.0f}" ry="{rx * .17:.0f}" fill="#5f9aa6" opacity=".55"/>'
                  f'<ellipse cx="{x + rx * .1:.0f}" cy="{y + 2:.0f}" rx="{rx * .45:.0f}" ry="{rx * .05:.0f}" fill="{CREAM}" opacity=".65"/>')
    ribs = line(f"M{MID + 150},772 L{MID + 590},760", "#0b1330", 20)
    for i in range(8):
        x, tall = MID + 190 + i * 50, 215 - abs(i - 3) * 22
        ribs += line(f"M{x},768 Q{x - 60},{768 - tall * .6:.0f} {x - 8},{768 - tall:.0f}", "#0b1330", 13)
        ribs += line(f"M{x - 26},{768 - tall * .55:.0f} Q{x - 40},{768 - tall * .75:.0f} {x - 12},{768 - tall + 6:.0f}", "#4d8794", 3, 'opacity=".7"')
    anchor = (line(f"M{MID - 296},862 L{MID - 252},740", "#0b1330", 13) + circle(MID - 248, 726, 13, "none", 'stroke="#0b1330" stroke-width="8"') +
              line(f"M{MID - 284},754 L{MID - 222},776", "#0b1330", 10) +
              line(f"M{MID - 350},806 Q{MID - 346},866 {MID - 296},862 Q{MID - 250},868 {MID - 226},838", "#0b1330", 13) +
              line(f"M{MID - 289},856 L{MID - 250},748", "#4d8794", 3, 'opacity=".7"'))
    far = path(ridge(33, 660, 30, 140), "#1d4560") + path(ridge(34, 690, 34, 200), "#173650")
    road = path(f"M{MID - 18},656 L{MID + 22},656 Q{MID + 66},860 {MID + 440},1280 L{MID - 440},1280 Q{MID - 46},860 {MID - 18},656 Z", "url(#road)")
    stones = ""
    for i in range(16):
        y = 672 + i * i * 2.5
        half = 14 + (y - 656) * .62
        stones += "".join(f'<ellipse cx="{MID + side * half + 4:.0f}" cy="{y:.0f}" rx="{4 + i * 2.1:.0f}" ry="{3 + i * 1.3:.0f}" fill="#0d1a38"/>'
                          for side in (-1, 1))
    return svg(W, H, far, path(ridge(35, 715, 20, 260), "url(#sand)"), pools, road, stones, ribs, anchor,
               defs=linear("sand", (0, "#2c5a6b"), (.25, "#1b3c57"), (1, "#0b1230")) +
               linear("road", (0, "#9cc4bd"), (.35, "#4f8690", .8), (1, "#1f4258", .5)))


def far_light():
    """The lighthouse as it is seen from the bottom of the sea."""
    return svg(420, 420, path("M120,420 Q150,350 190,344 L232,344 Q280,356 310,420 Z", "#10203f"),
               lighthouse_shape(210, 348, .2), defs=LAMP)


def far_steeple():
    """Hale as it is seen from the road."""
    roofs = "".join(path(f"M{x},392 l0,-{h} l{w / 2},-{w * .45:.0f} l{w / 2},{w * .45:.0f} l0,{h} Z", "#12304c") for x, w, h in ((84, 44, 18), (136, 36, 24), (250, 44, 20), (302, 40, 16)))
    return svg(420, 420, circle(210, 300, 110, "url(#lamp)", 'opacity=".35"'), roofs,
               path("M186,392 L186,318 L198,306 L198,262 L210,206 L222,262 L222,306 L234,318 L234,392 Z", "#0f2744"), circle(210, 284, 5, AMBER),
               path("M30,420 Q120,384 210,386 Q310,384 390,420 Z", "#173650"), defs=LAMP)


def wall(x, y, w, h, fill, seed):
    rng = random.Random(seed)
    weed = "".join(line(f"M{x + rng.random() * w:.0f},{y + 2} q{rng.gauss(0, 8):.0f},{14 + rng.random() * 30:.0f} {rng.gauss(0, 6):.0f},{30 + rng.random() * 46:.0f}",
                        "#2f6b62", 5, 'opacity=".8"') for _ in range(int(w / 22)))
    return rect(x, y, w, h, fill) + weed


def warmer(drawing, colors):
    """The same drawing with other colours."""
    return re.sub("|".join(colors), lambda found: colors[found.group()], drawing)


def village_then():
    """Hale on its last evening: nothing grows on the walls, and people are at home."""
    drawing = re.sub(r'<path [^>]*stroke="#2f6b62"[^>]*/>', "", village()).replace('fill="#0a1228"', 'fill="#ffcf85"')
    return warmer(drawing, {"#1a3a55": "#54506b", "#1c3f58": "#5b5570", "#214a61": "#6a5f78", "#1e435c": "#625a74", "#2a5b70": "#776a80", "#316778": "#80728a",
                            "#0c1938": "#33263b", "#0f2244": "#3a2b42", "#2d5c6b": "#5d5a6b", "#183650": "#34364f", "#0a1029": "#141830", "#6fa5a6": "#a59a9a"})


def kitchen_then():
    """Number eight on its last evening: dry, lit and warm."""
    drawing = re.sub(r'<path [^>]*stroke="#(2f6b62|e4663a)"[^>]*/>', "", kitchen())
    drawing = warmer(drawing, {"#14304a": "#5b3a3a", "#2b5f72": "#a8745a", "#1b3c57": "#6b4640", "#5c93a0": "#f0c79a", "#0c1b35": "#2b1a20", "#0f2244": "#3a2428",
                               "#1f4660": "#7a5244", "#081026": "#24151a", "#b9d0cb": "#f3dfc4", "#dfeae2": "#fff3df", "#1a3350": "#54352f", "#2f7a68": "#3f9a7c",
                               "#3a6b78": "#8a5a46", "#3b7580": "#58698a", "#0b1533": "#2a3350", "#cfe0d8": "#fff3df", "#5c7f8c": "#a88a7a"})
    x = MID + 150
    lamp = (line(f"M{x},0 L{x},250", "#2b1a20", 5) + path(f"M{x - 74},318 Q{x - 60},250 {x},246 Q{x + 60},250 {x + 74},318 Z", "#a8433b") +
            f'<ellipse cx="{x}" cy="320" rx="60" ry="12" fill="#fff3c9"/>' + circle(x, 340, 420, "url(#lamp)") +
            path(f"M{x - 70},322 L{x + 70},322 L{x + 330},1000 L{x - 330},1000 Z", "#ffdf9c", 'opacity=".09"'))
    drawing = re.sub(r'<circle cx="1612" cy="358"[^>]*/>', "", drawing)  # no moon tonight
    return drawing.replace("</defs>", LAMP + "</defs>", 1).replace("</svg>", lamp + "</svg>")


def chapel(x):
    """The chapel of Hale with its bell."""
    return (wall(x - 150, 640, 300, 350, "#2a5b70", 7) + wall(x - 62, 330, 124, 330, "#316778", 8) +
            path(f"M{x - 84},338 L{x},150 L{x + 84},338 Z", "#0f2244") + line(f"M{x},152 L{x},92 M{x - 20},116 L{x + 20},116", "#0f2244", 9) +
            path(f"M{x - 38},500 L{x - 38},410 Q{x},352 {x + 38},410 L{x + 38},500 Z", "#081029") +
            path(f"M{x - 24},478 Q{x - 18},414 {x},410 Q{x + 18},414 {x + 24},478 Z", "#c58b4b") + circle(x, 482, 7, "#e9b86f") +
            path(f"M{x - 170},648 L{x - 62},560 L{x + 62},560 L{x + 170},648 Z", "#0f2244") +
            path(f"M{x - 46},990 L{x - 46},840 Q{x},768 {x + 46},840 L{x + 46},990 Z", "#081029") +
            circle(x, 716, 34, "#081029") + line(f"M{x},684 L{x},748 M{x - 32},716 L{x + 32},716", "#2a5b70", 5) +
            rect(x + 62, 640, 88, 350, "#060c22", 'opacity=".35"') + rect(x + 22, 338, 40, 222, "#060c22", 'opacity=".35"'))


def village():
    """Hale, forty years under water: roofs, a street, the chapel with its bell."""
    def house(x, foot, w, h, tone, seed, lit=False):
        roof = path(f"M{x - 18},{foot - h} L{x + w * .5:.0f},{foot - h - w * .55:.0f} L{x + w + 18},{foot - h} Z", "#0c1938")
        windows = "".join(rect(x + w * k - 13, foot - h * .62, 26, 38, "#0a1228") for k in (.28, .72))
        return wall(x, foot - h, w, h, tone, seed) + roof + windows
    row = "".join([house(MID - 1330, 965, 210, 160, "#1a3a55", 8), house(MID - 1640, 985, 230, 170, "#1c3f58", 10), house(MID + 1290, 955, 220, 160, "#1a3a55", 9),
                   house(MID - 1050, 960, 250, 170, "#1c3f58", 1), house(MID - 740, 940, 210, 150, "#1a3a55", 2),
                   house(MID - 440, 985, 240, 190, "#214a61", 3), house(MID + 420, 970, 230, 180, "#1e435c", 4),
                   house(MID + 720, 945, 220, 150, "#1a3a55", 5), house(MID + 980, 975, 260, 190, "#1c3f58", 6)])
    ground = path(ridge(44, 822, 14, 240), "url(#sand)")
    street = path(f"M{MID - 8},814 L{MID + 82},814 L{MID + 520},1280 L{MID - 430},1280 Z", "#6fa5a6", 'opacity=".28"')
    return svg(W, H, f'<g transform="translate({MID * .2:.0f} 29) scale(.8)">{row}{chapel(MID + 40)}</g>', ground, street,
               defs=linear("sand", (0, "#2d5c6b"), (.3, "#183650"), (1, "#0a1029")))


def mussels():
    """What has grown on the chapel's wall, step upon step from the street to the bell: twice as large as in the scene."""
    rng = random.Random(71)
    ledges = [(58 + (i % 2) * 62, 786 - i * 62) for i in range(9)] + [(150, 232), (182, 168), (150, 104), (190, 48)]
    shells = ""
    for x, y in ledges:
        shells += f'<ellipse cx="{x}" cy="{y + 12}" rx="40" ry="9" fill="#060c22" opacity=".5"/>'
        for k in range(9):
            dx, turn = -34 + k * 8.5, -40 + k * 10 + rng.gauss(0, 9)
            shells += (f'<g transform="translate({x + dx:.0f} {y + abs(dx) * .12 + rng.gauss(0, 2):.0f}) rotate({turn:.0f})">' +
                       path("M0,-15 C9,-9 9,7 0,14 C-9,7 -9,-9 0,-15 Z", rng.choice(["#0c1938", "#142a52", "#1d3a66"])) + line("M-3,-8 Q-5,0 -2,7", "#8fc0c4", 2.4, 'opacity=".8"') + "</g>")
        shells += line(f"M{x - 36},{y - 11} Q{x},{y - 18} {x + 36},{y - 11}", "#b9e6dc", 4, 'opacity=".55"')
    return svg(320, 820, shells)


def kelp():
    """Seaweed that still stands as if the water were there; it frames the street and leaves its middle free."""
    rng = random.Random(14)
    parts = []
    for _ in range(58):
        x = MID + rng.choice([-1, 1]) * (330 + rng.random() ** .8 * 1160)
        tall, sway = 180 + rng.random() * 360, rng.gauss(0, 30)
        color = rng.choice(["#081027", "#0b1833", "#0e2140"])
        stem = [(x + sway * math.sin(k / 9 * math.pi * 1.6), 630 - tall * k / 9) for k in range(10)]
        parts.append(line("M" + " L".join(f"{px:.0f},{py:.0f}" for px, py in stem), color, 6))
        for k, (px, py) in enumerate(stem[1:], 1):
            size = 46 * (1 - k / 13) + 10
            side = 1 if k % 2 else -1
            parts.append(path(f"M{px:.0f},{py:.0f} q{side * size * .5:.0f},{-size * .75:.0f} {side * size * 1.15:.0f},{-size * .8:.0f} "
                              f"q{-side * size * .25:.0f},{size * .62:.0f} {-side * size * 1.15:.0f},{size * .8:.0f} Z", color))
    return svg(W, 620, *parts)


def belfry():
    """Where the great bell hangs, looking out to sea; bell.py makes the bell."""
    x = MID
    arch = f"M{x - 330},1010 L{x - 330},470 Q{x - 300},170 {x},150 Q{x + 300},170 {x + 330},470 L{x + 330},1010 Z"
    bricks = ""
    rng = random.Random(9)
    for row in range(19):
        for col in range(-12, 13):
            bx = x + col * 130 + (row % 2) * 65
            bricks += rect(f"{bx + 4}", row * 68 + 4, 122, 60, "#5c93a0", f'rx="6" opacity="{.05 + rng.random() * .13:.2f}"')
    return svg(W, H, rect(0, 0, W, H, "#16304a"), bricks, path(arch, "url(#out)"),
               path(f"M{x - 330},760 L{x + 330},760 L{x + 330},1010 L{x - 330},1010 Z", "#1b4258"),
               circle(x + 178, 420, 40, CREAM), circle(x + 178, 420, 230, "url(#halo)"),
               line(arch.replace(" Z", ""), "#0c1b35", 26),
               line(f"M{x - 250},206 L{x + 250},206", "#2a1f33", 40),
               rect(0, 1010, W, 270, "url(#floor)"), rect(0, 1000, W, 18, "#4d8492", 'opacity=".5"'),
               defs=linear("out", (0, "#0b1533"), (.6, "#2a5f78"), (1, "#4b8791")) + linear("floor", (0, "#1f4660"), (1, "#081026")) + HALO)


def kitchen():
    """Number eight: somebody laid the table, and the sea has been careful with it."""
    rng = random.Random(17)
    stripes = "".join(rect(MID + i * 84 - 20, 0, 40, 1000, "#5c93a0", 'opacity=".09"') for i in range(-18, 19))
    window = (rect(MID + 40, 270, 270, 330, "url(#out)") + circle(MID + 112, 358, 150, "url(#halo)") + circle(MID + 112, 358, 34, CREAM) +
              line(f"M{MID + 175},270 L{MID + 175},600 M{MID + 40},430 L{MID + 310},430", "#0c1b35", 11) +
              rect(MID + 40, 270, 270, 330, "none", 'stroke="#0c1b35" stroke-width="20"') + rect(MID + 14, 600, 322, 20, "#3a6b78"))
    light = path(f"M{MID + 60},600 L{MID + 300},600 L{MID + 210},812 L{MID - 120},812 Z", CREAM, 'opacity=".08"')
    door = (rect(MID - 318, 330, 190, 672, "url(#out)") + path(f"M{MID - 318},900 L{MID - 128},900 L{MID - 128},1002 L{MID - 318},1002 Z", "#2d5c6b") +
            path(f"M{MID - 250},900 l0,-150 l38,-92 l38,92 l0,150 Z", "#122a49") + rect(MID - 318, 330, 190, 672, "none", 'stroke="#0c1b35" stroke-width="18"') +
            path(f"M{MID - 328},330 L{MID - 452},292 L{MID - 452},1044 L{MID - 328},1002 Z", "#2f7a68") + circle(MID - 428, 690, 10, AMBER) +
            rect(MID - 86, 452, 84, 84, "#10264a", 'rx="16"') + rect(MID - 82, 456, 76, 76, CREAM, 'rx="13"'))
    clock = (circle(MID + 480, 400, 64, "#0c1b35") + circle(MID + 480, 400, 54, "#cfe0d8") +
             line(f"M{MID + 480},400 l28,16 M{MID + 480},400 l38,-22", "#0c1b35", 6))
    shelf = rect(MID + 390, 560, 420, 16, "#0f2244") + "".join(
        circle(MID + 440 + i * 74, 524, 34, ("#7fb0b3", "#5c93a0")[i % 2]) + circle(MID + 440 + i * 74, 524, 20, "#2a5b70", 'opacity=".5"') for i in range(5))
    bed = (rect(MID - 900, 760, 330, 60, "#a8433b", 'rx="18"') + rect(MID - 900, 800, 340, 140, "#6d2a37", 'rx="8"') + rect(MID - 910, 640, 22, 360, "#0f2244") +
           rect(MID - 572, 720, 22, 280, "#0f2244") + rect(MID - 884, 736, 90, 44, "#cfe0d8", 'rx="16"'))
    weed = "".join(line(f"M{x:.0f},-4 q{rng.gauss(0, 12):.0f},{30 + rng.random() * 60:.0f} {rng.gauss(0, 10):.0f},{70 + rng.random() * 120:.0f}", "#2f6b62", 7, 'opacity=".85"')
                   for x in (rng.random() * W for _ in range(80)))
    star = "".join(line(f"M{MID - 8},196 l{38 * math.cos(a):.0f},{38 * math.sin(a):.0f}", EMBER, 17, 'opacity=".8"') for a in (k * 1.2566 + .3 for k in range(5)))
    table = (rect(MID - 40, 850, 22, 300, "#0c1b35") + rect(MID + 318, 850, 22, 300, "#0c1b35") +
             path(f"M{MID - 88},800 L{MID + 388},800 L{MID + 366},862 L{MID + 300},842 L{MID + 220},872 L{MID + 140},846 L{MID + 60},874 L{MID - 10},848 L{MID - 66},868 Z", "#b9d0cb") +
             f'<ellipse cx="{MID + 150}" cy="802" rx="240" ry="16" fill="#dfeae2"/>' +
             line(f"M{MID + 232},802 l58,-4", "#5c7f8c", 6) + f'<ellipse cx="{MID + 226}" cy="802" rx="13" ry="6" fill="#5c7f8c"/>')
    return svg(W, H, rect(0, 0, W, H, "url(#wall)"), stripes, door, window, clock, shelf, bed, star, light,
               rect(0, 1000, W, 280, "url(#floor)"), "".join(line(f"M0,{1000 + i * i * 9} L{W},{1000 + i * i * 9}", "#0c1b35", 3, 'opacity=".6"') for i in range(6)),
               table, weed,
               defs=linear("wall", (0, "#14304a"), (.6, "#2b5f72"), (1, "#1b3c57")) + linear("floor", (0, "#1f4660"), (1, "#081026")) +
               linear("out", (0, "#0b1533"), (1, "#3b7580")) + HALO)


def chair():
    """Seen from behind, with four notes scratched into its back; grey, for the colours of either time."""
    notes = "".join(f'<ellipse cx="{x}" cy="{y}" rx="7" ry="5" transform="rotate(-20 {x} {y})" fill="#ffffff"/>' + line(f"M{x + 6},{y - 2} l2,-30", "#ffffff", 3)
                    for x, y in ((48, 84), (76, 72), (103, 78), (130, 66)))
    return svg(184, 470, line("M50,262 L54,430 M134,262 L130,430", "#3c3c3c", 12), path("M14,240 L170,240 L166,270 L18,270 Z", "#8c8c8c"),
               line("M24,26 L20,456 M160,26 L164,456", "#5c5c5c", 17), line("M26,148 L158,148 M26,194 L158,194", "#7a7a7a", 15),
               path("M14,24 Q92,-8 170,24 L166,112 Q92,100 18,112 Z", "#767676"), line("M20,26 Q92,-2 164,26", "#b4b4b4", 5), notes)


def sweep():
    """The light of the great lens as it passes through the room, seamless from side to side."""
    return svg(1500, 320, rect(150, 0, 560, 320, "url(#ray)"), rect(900, 0, 420, 320, "url(#ray)", 'opacity=".55"'),
               defs=linear("ray", (0, AMBER, 0), (.5, "#ffe2a0", .55), (1, AMBER, 0), across=True))


def effects():
    """What particles are made of, white to be tinted; ../effects/atlas.json tells where each lies."""
    soft = circle(16, 16, 15, "url(#soft)")
    star = path("M48,1 C49,13 51,15 63,16 C51,17 49,19 48,31 C47,19 45,17 33,16 C45,15 47,13 48,1 Z", "#ffffff") + circle(48, 16, 11, "url(#soft)", 'opacity=".6"')
    streak = '<ellipse cx="32" cy="40" rx="30" ry="2.6" fill="url(#soft)"/>' + '<ellipse cx="32" cy="40" rx="20" ry="1.3" fill="#ffffff"/>'
    ring = circle(48, 96, 46, "url(#ring)")
    # Lies on its right side: particles are turned the way they set out, and these go up.
    note = ('<g transform="translate(80 16) rotate(69) scale(.95) translate(-78.5 -17.5)"><ellipse cx="74" cy="26" rx="6" ry="4.6" transform="rotate(-20 74 26)" fill="#ffffff"/>' + line("M79.4,24 L79.4,5", "#ffffff", 2.4) +
            path("M79,4 C82,10 90,11 88,20 C87,14 82,13 79,12 Z", "#ffffff") + "</g>")
    return svg(96, 144, soft, star, streak, ring, note,
               defs=radial("soft", (0, "#ffffff"), (.35, "#ffffff", .65), (1, "#ffffff", 0)) +
               radial("ring", (.7, "#ffffff", 0), (.84, "#ffffff", .5), (.88, "#ffffff"), (.92, "#ffffff", .9), (1, "#ffffff", 0)))


def sway():
    """How far each place of grass or seaweed gives way to the wind: not at the roots. Two winds take turns from side to side."""
    cells = ""
    for col in range(64):
        wave = .5 + .5 * math.sin(col * .9)
        for row in range(16):
            free = (1 - row / 15) ** 1.3 * 255
            cells += rect(col, row, 1, 1, f"rgb({free * wave:.0f},{free * (1 - wave):.0f},0)", 'shape-rendering="crispEdges"')
    return svg(64, 16, cells)


def mask_tide():
    """For a change of place: dark is where the new one is seen first, from the near shore to the far one in waves."""
    width, height, shades = 360, 640, 96
    waves = []
    for i in range(shades):
        part = i / (shades - 1)
        y = part * (height + 60) - 30
        top = "".join(f"L{x},{y + 26 * math.sin(x / 52 + 4 * part) + 11 * math.sin(x / 21 - 9 * part):.1f} " for x in range(0, width + 1, 6))
        grey = round(255 * (1 - part))
        waves.append(path(f"M0,{height} {top}L{width},{height} Z", f"rgb({grey},{grey},{grey})"))
    return svg(width, height, rect(0, 0, width, height, "#ffffff"), *waves)


# ---------------------------------------------------------------- people

def eyes(x, y, gap, ink, mood, iris="#6b4a34"):
    """Two eyes under their brows; `mood` is calm, glad, worried, or asleep for the moment of a blink."""
    out = ""
    for side in (-1, 1):
        def at(dx, dy):
            """Outwards and down, from the middle of the eye."""
            return f"{x + side * (gap + dx):.1f},{y + dy:.1f}"
        if mood == "asleep":
            out += line(f"M{at(-14, 1)} Q{at(0, 11)} {at(14, 1)}", ink, 5) + line(f"M{at(13, 2)} L{at(18, 4)}", ink, 3.5)
        else:
            wide, low = {"calm": (12, 12), "glad": (13, 8), "worried": (15, 13)}[mood]
            opening = f"M{at(-14, 2)} Q{at(-7, -wide)} {at(1, -wide)} Q{at(11, -wide)} {at(15, 0)} Q{at(8, low)} {at(0, low)} Q{at(-9, low)} {at(-14, 2)} Z"
            ex, lids = x + side * gap, f"lids-{x + side * gap}-{y}-{mood}"
            out += (f'<clipPath id="{lids}"><path d="{opening}"/></clipPath>' + path(opening, "#fff4e4") + f'<g clip-path="url(#{lids})">' +
                    circle(ex, y, 9.5, iris) + circle(ex, y, 5.8, ink) + "</g>" + circle(ex + 3.4, y - 4.2, 3.1, "#ffffff") +
                    circle(ex - 3.2, y + 4.2, 1.5, "#ffffff", 'opacity=".7"'))
            out += line(f"M{at(-15, 2)} Q{at(-7, -wide - 2)} {at(1, -wide - 2)} Q{at(12, -wide - 1)} {at(16, 0)} L{at(20, -3)}", ink, 4.6)
            if mood == "glad":
                out += line(f"M{at(-9, 11)} Q{at(2, 14)} {at(13, 8)}", ink, 2.4, 'opacity=".3"')
        inner, middle, outer = {"calm": (-26, -31, -23), "glad": (-30, -37, -27), "worried": (-36, -31, -21), "asleep": (-26, -31, -23)}[mood]
        out += path(f"M{at(-15, inner)} Q{at(2, middle - 3)} {at(19, outer)} Q{at(2, middle + 4)} {at(-16, inner + 6)} Z", ink, 'opacity=".9"')
    return out


def mouth(x, y, color, mood):
    if mood == "glad":
        lips = f"M{x - 20},{y - 6} Q{x},{y + 1} {x + 20},{y - 6} Q{x + 13},{y + 15} {x},{y + 15} Q{x - 13},{y + 15} {x - 20},{y - 6} Z"
        return (path(lips, color) + path(f"M{x - 15},{y - 3.4} Q{x},{y + 1.5} {x + 15},{y - 3.4} L{x + 13},{y + 1.4} Q{x},{y + 5.5} {x - 13},{y + 1.4} Z", "#fff4e4") +
                f'<ellipse cx="{x}" cy="{y + 11.5}" rx="7" ry="3.2" fill="#d9776a"/>')
    d = {"worried": f"M{x - 11},{y + 4} Q{x - 4},{y - 6} {x + 2},{y - 1} Q{x + 8},{y + 3} {x + 12},{y + 2}"}.get(mood, f"M{x - 13},{y - 2} Q{x},{y + 6} {x + 14},{y - 4}")
    return line(d, color, 5) + line(f"M{x - 5},{y + 11} Q{x},{y + 13} {x + 5},{y + 11}", color, 2.5, 'opacity=".3"')


def says(x, y, color, wide):
    """A mouth in the middle of a word."""
    w, h = (13, 10) if wide else (8, 6)
    return (f'<ellipse cx="{x}" cy="{y}" rx="{w}" ry="{h}" fill="{color}"/>' +
            (f'<ellipse cx="{x}" cy="{y + 5}" rx="7" ry="3.4" fill="#d9776a"/>' if wide else ""))


# ---------------------------------------------------------------- things

def thing(*parts, defs=""):
    """Something found, in a light of its own; drawn around the origin."""
    return svg(440, 440, f'<g transform="translate(220 220)">{circle(0, 0, 215, "url(#glow)")}{"".join(parts)}</g>',
               defs=defs + radial("glow", (0, "#ffdf9c", .62), (.45, AMBER, .22), (1, AMBER, 0)))


BRASS = linear("brass", (0, "#ffe0a0"), (.45, "#d49a50"), (1, "#6f4028"))


def spyglass():
    return thing('<g transform="rotate(-24)">', rect(-168, -19, 110, 38, "url(#brass)", 'rx="4"'), rect(-66, -27, 104, 54, "url(#brass)", 'rx="4"'), rect(30, -37, 122, 74, "#7a3a34", 'rx="6"'),
                 *(rect(x, -h, 13, 2 * h, "#ffe2a8", 'rx="4"') for x, h in ((-172, 24), (-68, 31), (26, 40), (144, 43))),
                 rect(36, -30, 100, 9, "#a8504a", 'rx="4"'), "</g>", defs=BRASS)


def letter():
    words = "".join(line(f"M{-74 + (i == 0) * 10},{-72 + i * 27} q{30},{-5} {60},0 t{62 - (i % 3) * 18},-2", "#5d5566", 6, 'opacity=".8"') for i in range(5))
    return thing('<g transform="rotate(-7)">', path("M-112,-128 L112,-122 L106,128 L-116,122 Z", "#f6ead0"), path("M-112,-128 L112,-122 L110,-40 L-113,-46 Z", "#ffffff", 'opacity=".35"'),
                 line("M-114,-4 L108,2", "#d9c7a4", 3), words, circle(66, 86, 24, "#a8433b"), circle(66, 86, 15, "#c9645a"), "</g>")


def lit_window():
    """Somebody is at home."""
    return svg(160, 160, circle(80, 80, 78, "url(#lamp)", 'opacity=".8"'), rect(67, 61, 26, 38, "#ffcf85"), line("M80,61 L80,99 M67,80 L93,80", "#5a3a22", 3), defs=LAMP)


def gull(up):
    """A gull far away, with its wings up, level or down."""
    return svg(96, 64, path(f"M48,34 Q30,{26 - up} 4,{34 - up * 1.5:.0f} Q28,{32 - up * .6:.0f} 44,40 Q48,43 52,40 Q68,{32 - up * .6:.0f} 92,{34 - up * 1.5:.0f} Q66,{26 - up} 48,34 Z", "#f6f1ea") +
               path(f"M4,{34 - up * 1.5:.0f} q6,-3 12,{-2 + up * .1:.0f} l-4,4 Z M92,{34 - up * 1.5:.0f} q-6,-3 -12,{-2 + up * .1:.0f} l4,4 Z", "#2b3350"))


def rope():
    coils = "".join(f'<ellipse cx="{dx}" cy="{46 - i * 22}" rx="{128 - i * 5}" ry="46" fill="none" stroke="{c}" stroke-width="25"/>'
                    for i, (dx, c) in enumerate(((0, "#7d5a35"), (5, "#b98d55"), (-4, "#96703f"), (3, "#d0a568"), (-2, "#b98d55"))))
    strands = "".join(line(f"M{124 * math.cos(a):.0f},{-40 + 46 * math.sin(a):.0f} l9,-11", "#7d5a35", 4) for a in (k * math.pi / 14 for k in range(28)))
    return thing(coils, strands, line("M104,30 C150,60 150,100 118,124", "#d0a568", 22), line("M108,116 L128,134", "#a8433b", 24))


def whistle():
    return thing('<g transform="rotate(-32)">', rect(-158, -20, 300, 40, "url(#tin)", 'rx="9"'), path("M-158,-20 L-204,-13 L-204,10 L-158,20 Z", "#a8433b"),
                 rect(-128, -24, 34, 19, "#12203f", 'rx="4"'), *(circle(-46 + i * 32, -4, 9, "#12203f") for i in range(6)), rect(130, -23, 12, 46, "#e8f1f0", 'rx="4"'), "</g>",
                 line("M-150,108 C-210,150 -120,190 -40,160", "#a8433b", 6), defs=linear("tin", (0, "#e8f1f0"), (.5, "#8fb0b8"), (1, "#3d5a6d")))


def music_box():
    note = lambda x, y, k: circle(x, y, 11 * k, "#ffe2a8") + line(f"M{x + 9 * k},{y - 3} l0,{-46 * k} l{20 * k},{12 * k}", "#ffe2a8", 5 * k)
    return thing(path("M-118,-10 L118,-10 L104,104 L-104,104 Z", "#7a3a34"), path("M-118,-10 L118,-10 L112,26 L-112,26 Z", "#a8504a"),
                 path("M-124,-12 L-100,-76 Q0,-96 100,-76 L124,-12 Z", "#93423d"), path("M-100,-76 Q0,-96 100,-76 L104,-64 Q0,-84 -104,-64 Z", "#c2655c"),
                 rect(-17, -2, 34, 40, "url(#brass)", 'rx="6"'), circle(0, 14, 5, "#4a2420"), *(circle(x, 88, 7, "#e3ad63") for x in (-88, 88)),
                 line("M112,52 l34,-6 l0,-32", "#e3ad63", 8), circle(146, 10, 10, "#f0bd75"), note(-64, -126, 1), note(34, -152, .8), defs=BRASS)


def cup(full=True):
    steam = "".join(line(f"M{x},-74 C{x - 24},-100 {x + 22},-122 {x},-158", CREAM, 8, 'opacity=".35"') for x in (-34, 2, 38))
    return thing(steam if full else "", path("M86,-24 C150,-34 150,60 70,54", "none", 'stroke="#24549c" stroke-width="19"'),
                 path("M-98,-46 L98,-46 C96,50 60,98 34,104 L-34,104 C-60,98 -96,50 -98,-46 Z", "url(#glaze)"),
                 '<ellipse cx="0" cy="-46" rx="98" ry="22" fill="#8fb6e6"/>', '<ellipse cx="0" cy="-43" rx="86" ry="16" fill="#123a55"/>' if full else '<ellipse cx="0" cy="-43" rx="86" ry="16" fill="#5585cf"/><path d="M-80,-38 Q0,-60 80,-38 Q50,-27 0,-27 Q-50,-27 -80,-38 Z" fill="#1b3f7d"/>',
                 path("M-62,-63 l14,14 l14,-18 Z", "#fff6e2"), rect(-40, 100, 80, 13, "#1b3f7d", 'rx="6"'),
                 line("M-78,6 Q0,34 78,6", "#f6ead0", 7, 'opacity=".85"'), defs=linear("glaze", (0, "#5d93dc"), (.5, "#2f63b4"), (1, "#16336b"), across=True))


def fish():
    return thing(path("M104,0 L176,-62 L162,2 L176,62 Z", "#e4663a"), path("M-20,-70 Q30,-128 84,-52 Z M0,66 Q40,108 66,50 Z", "#c2492e"),
                 path("M-160,2 C-120,-92 40,-106 122,0 C40,106 -120,94 -160,2 Z", "url(#scales)"),
                 "".join(line(f"M{x},-30 q18,30 0,60", "#ffd0a0", 5, 'opacity=".55"') for x in (-12, 26, 62)),
                 circle(-84, -18, 31, "#fff6e2"), circle(-88, -18, 14, "#1c1422"), circle(-83, -23, 5, "#fff6e2"), line("M-112,-66 Q-88,-80 -62,-68", "#7a2c22", 7),
                 '<ellipse cx="-142" cy="18" rx="12" ry="15" fill="#7a2c22"/>',
                 line("M-176,-92 l-14,-18 M-148,-110 l-6,-24 M-190,-62 l-20,-6", CREAM, 7), defs=linear("scales", (0, "#ffb070"), (1, "#d2512f")))


def beat_bar():
    return svg(640, 150, rect(5, 5, 630, 140, "#0d1533", 'rx="70" opacity=".85"'), rect(5, 5, 630, 140, "none", 'rx="70" stroke="#7fb0b3" stroke-width="5" opacity=".8"'),
               line("M60,75 L580,75", "#7fb0b3", 4, 'opacity=".45" stroke-dasharray="2 18"'))


def beat_mark():
    return svg(120, 120, circle(60, 60, 52, "none", f'stroke="{AMBER}" stroke-width="9"'), circle(60, 60, 10, AMBER))


def beat_bell():
    return svg(90, 90, path("M12,66 C22,56 22,14 45,12 C68,14 68,56 78,66 Z", "#ffffff"), circle(45, 75, 9, "#ffffff"), circle(45, 10, 6, "#ffffff"))


# ---------------------------------------------------------------- through the spyglass

def eyepiece():
    """The end of the spyglass, seen from inside: a round opening in the dark."""
    return svg(720, 720, path("M0,0 L720,0 L720,720 L0,720 Z M360,50 a310,310 0 1 0 1,0 Z", INK, 'fill-rule="evenodd"'), circle(360, 360, 311, "url(#edge)"),
               circle(360, 360, 316, "none", 'stroke="url(#brass)" stroke-width="13"'), circle(360, 360, 326, "none", 'stroke="#3c2a2e" stroke-width="8"'),
               path("M128,262 Q176,130 306,92 Q196,156 128,262 Z", "#ffffff", 'opacity=".13"'),
               defs=BRASS + radial("edge", (0, INK, 0), (.72, INK, 0), (.93, INK, .55), (1, INK, .95)))


def glass_steeple():
    """Hale from the top of the lighthouse."""
    sky = f'<g transform="translate(-{MID - 360} 0)">{stars(61, 900, 560)}</g>'
    roofs = "".join(path(f"M{x},640 l0,-{h} l{w / 2},-{w * .5:.0f} l{w / 2},{w * .5:.0f} l0,{h} Z", tone) + rect(x + w / 2 - 6, 640 - h + 10, 12, 18, "#0a1228")
                    for x, w, h, tone in ((60, 104, 62, "#17375a"), (160, 88, 78, "#1c4163"), (462, 96, 80, "#1c4163"), (556, 110, 60, "#17375a")))
    mist = "".join(f'<ellipse cx="{x}" cy="{y}" rx="{r}" ry="{r * .1:.0f}" fill="{MIST}" opacity="{o}"/>' for x, y, r, o in ((140, 560, 200, .16), (560, 540, 230, .14), (330, 596, 260, .12)))
    return svg(720, 720, rect(0, 0, 720, 720, "url(#sky)"), sky, roofs, f'<g transform="translate(360 98) scale(.56)">{chapel(0)}</g>', mist,
               path("M0,648 Q180,612 360,626 T720,640 L720,720 L0,720 Z", "#1f4a60"), path("M0,684 Q240,650 470,672 T720,676 L720,720 L0,720 Z", "#122b48"),
               defs=linear("sky", (0, "#0a1330"), (.5, "#1a4560"), (.85, "#4b8791")))


def far_lantern():
    """A light that walks below the steeple: this picture scrolls through the view."""
    return svg(720, 140, circle(430, 70, 68, "url(#lamp)"), rect(425, 61, 10, 17, "#fff3c9", 'rx="3"'), defs=LAMP)


def glass_sea():
    """Gull Rock and the waiting sea, from the street of Hale."""
    rng = random.Random(62)
    crests = ""
    for row in range(11):
        y, size = 452 + row * row * 2.3, 16 + row * 9
        for k in range(int(720 / size / 2) + 2):
            x = k * size * 2 + rng.random() * size - size
            crests += line(f"M{x:.0f},{y:.0f} q{size / 2:.0f},{-size * .34:.0f} {size:.0f},0", CREAM if rng.random() < .4 else MIST, 1.6 + row * .5, f'opacity="{.2 + rng.random() * .5:.2f}"')
    return svg(720, 720, rect(0, 0, 720, 720, "url(#sky)"), f'<g transform="translate(-{MID - 360} 0)">{stars(63, 900, 420)}</g>',
               path("M360,196 L-40,120 L-40,236 Z M360,196 L760,116 L760,240 Z", "url(#ray)"),
               rect(0, 440, 720, 280, "url(#water)"), path("M214,452 C250,420 286,404 330,398 L392,398 C440,406 480,428 516,452 Z", "#101b3a"), lighthouse_shape(360, 402, .35), crests,
               defs=linear("sky", (0, "#0a1330"), (.62, "#3b7580")) + linear("water", (0, "#2f6b7c"), (1, "#0f2244")) + LAMP +
               radial("ray", (0, "#ffe2a4", .7), (1, "#ffe2a4", 0), gradientUnits="userSpaceOnUse", cx=360, cy=196, r=330))


def glass_stones():
    """Three stones under the foam, where the road to Gull Rock has gone."""
    rng = random.Random(64)
    foam = ""
    for _ in range(90):
        y = rng.random() * 720
        size = 14 + y * .09
        foam += line(f"M{rng.random() * 760 - 40:.0f},{y:.0f} q{size:.0f},{-size * .4:.0f} {2 * size:.0f},0 t{1.6 * size:.0f},0", rng.choice([CREAM, MIST, MIST]), 2 + y / 200, f'opacity="{.12 + rng.random() * .3:.2f}"')
    stones = ""
    for x, y, r, tilt in ((292, 560, 124, -3), (436, 376, 88, 2), (318, 238, 62, -15)):
        def at(dx, dy):
            return f"{dx * r:.0f},{dy * r:.0f}"
        wash = "".join(line(f"M{at(dx, dy)} q{at(w / 4, -.12)} {at(w / 2, 0)} t{at(w / 2, 0)}", CREAM, r * .07, f'opacity="{o}"')
                       for dx, dy, w, o in ((-1.15, .3, 1.2, .95), (-.1, .36, 1.2, .85), (-.75, .1, .8, .5), (.2, -.02, .7, .55), (-1.2, .5, 1, .4), (.1, .56, 1.1, .4)))
        stones += (f'<g transform="translate({x} {y}) rotate({tilt})"><ellipse cx="0" cy="{r * .2:.0f}" rx="{r * 1.3:.0f}" ry="{r * .46:.0f}" fill="{MIST}" opacity=".28"/>' +
                   path(f"M{at(-1, .3)} L{at(-.86, -.14)} L{at(-.5, -.42)} L{at(.16, -.5)} L{at(.7, -.3)} L{at(1, .1)} L{at(.92, .34)} Q{at(0, .52)} {at(-1, .3)} Z", "#0a1029") +
                   path(f"M{at(-.5, -.42)} L{at(.16, -.5)} L{at(.7, -.3)} L{at(.2, -.22)} L{at(-.4, -.2)} L{at(-.86, -.14)} Z", "#2f5f74") + wash + "</g>")
    return svg(720, 720, rect(0, 0, 720, 720, "url(#water)"), foam, stones, defs=linear("water", (0, "#2f6b7c"), (.5, "#1f4e5f"), (1, "#122244")))


# ---------------------------------------------------------------- banners for other stories

def title(text, y, color=CREAM):
    """Spaced like a name cut in stone."""
    return (f'<text x="320" y="{y}" text-anchor="middle" font-family="P052, Palatino, serif" font-size="54" letter-spacing="12" '
            f'fill="{color}">{text}</text>')


def poster_last_light():
    """The last lamp on a coast that has gone dark."""
    rays = path("M318,272 L-40,92 L-40,222 Z M318,272 L680,82 L680,212 Z", "url(#ray)")
    coast = path("M-10,800 L-10,690 C60,650 110,668 170,640 C230,612 270,620 320,612 C390,616 430,650 500,658 C560,664 610,700 650,690 L650,800 Z", "#0a1024")
    waves = "".join(line(f"M{x},{y} q22,-7 44,0 t44,0", "#7fb0b3", 2.5, f'opacity="{o}"')
                    for x, y, o in ((40, 600, .35), (470, 590, .4), (540, 620, .25), (110, 628, .2), (400, 574, .25)))
    return svg(640, 800, rect(0, 0, 640, 800, "url(#sky)"), f'<g transform="translate(-300 0)">{stars(8, 420, 520)}</g>',
               rect(0, 560, 640, 240, "url(#water)"), rays, waves, lighthouse_shape(320, 604, .56), coast,
               title("LAST LIGHT", 746),
               defs=linear("sky", (0, "#05081a"), (.5, "#15284f"), (.72, "#4c6d86")) + linear("water", (0, "#2a4d68"), (1, "#0a1730")) +
               radial("ray", (0, "#ffe2a4", .75), (1, "#ffe2a4", 0), gradientUnits="userSpaceOnUse", cx=320, cy=272, r=360) + LAMP)


def poster_deep_bell():
    """A bell that lies on the sea's ground and still sounds."""
    bell = (path("M200,560 C232,522 240,450 250,384 C262,318 290,296 320,294 C350,296 378,318 390,384 C400,450 408,522 440,560 Z", "url(#bronze)") +
            path("M192,556 L448,556 L438,588 L202,588 Z", "#7d4a2c") + line("M246,470 Q320,492 394,470 M240,500 Q320,522 400,500", "#6f4028", 5) +
            circle(320, 606, 22, "#4d2e20") + path("M296,296 Q320,240 344,296 Z", "#7d4a2c"))
    rings = "".join(f'<ellipse cx="320" cy="450" rx="{r}" ry="{r * .92:.0f}" fill="none" stroke="{AMBER}" stroke-width="2.5" opacity="{o}"/>'
                    for r, o in ((190, .5), (240, .32), (292, .2), (346, .11)))
    rng = random.Random(4)
    bubbles = "".join(circle(f"{320 + rng.gauss(0, 130):.0f}", f"{rng.random() * 420:.0f}", f"{2 + rng.random() * 7:.1f}", "none",
                             f'stroke="{MIST}" stroke-width="2" opacity="{.2 + rng.random() * .5:.2f}"') for _ in range(26))
    beams = "".join(path(f"M{x},-10 L{x + w},-10 L{x + w - 90},640 L{x - 150},640 Z", "url(#beam)") for x, w in ((190, 60), (330, 90), (520, 46)))
    ground = path("M-10,800 L-10,640 C90,610 150,622 230,604 C330,590 420,612 500,602 C570,596 620,622 650,614 L650,800 Z", "#061322")
    return svg(640, 800, rect(0, 0, 640, 800, "url(#deep)"), beams, rings, bubbles, bell, ground, title("DEEP BELL", 746),
               defs=linear("deep", (0, "#3f8f97"), (.45, "#17506a"), (1, "#071a30")) + linear("beam", (0, CREAM, .3), (1, CREAM, 0)) +
               linear("bronze", (0, "#7d4a2c"), (.3, "#f0bd75"), (.55, "#b87840"), (1, "#5b3526"), across=True))


PICTURES = {
    "sky-dusk": sky_dusk, "sky-night": sky_night, "sky-dawn": sky_dawn, "clouds": clouds, "sea-dusk": sea_dusk, "sea-dawn": sea_dawn,
    "rock": rock, "grass": grass, "beam": beam, "lamp-room": lamp_room, "sweep": sweep, "sea-road": sea_road, "far-light": far_light, "far-steeple": far_steeple,
    "village": village, "mussels": mussels, "kelp": kelp, "effects": effects, "kitchen": kitchen, "belfry": belfry,
    "spyglass": spyglass, "rope": rope, "whistle": whistle, "music-box": music_box, "cup": cup, "empty-cup": lambda: cup(False), "chair": chair, "fish": fish,
    "beat-bar": beat_bar, "beat-mark": beat_mark, "beat-bell": beat_bell,
    "mask-tide": mask_tide, "sway": sway, "letter": letter, "lit-window": lit_window, "tower-door": tower_door,
    "gull-up": lambda: gull(14), "gull-level": lambda: gull(0), "gull-down": lambda: gull(-10),
    "eyepiece": eyepiece, "glass-steeple": glass_steeple, "far-lantern": far_lantern, "glass-sea": glass_sea, "glass-stones": glass_stones,
    "sky-storm": sky_storm, "rain": rain, "kitchen-then": kitchen_then, "village-then": village_then,
}


BANNERS = {"last-light": poster_last_light, "deep-bell": poster_deep_bell}


def main():
    demo = Path(__file__).resolve().parent.parent
    for name in sys.argv[1:] or [*PICTURES, *BANNERS]:
        folder = demo / ("server/banners" if name in BANNERS else "pictures")
        folder.mkdir(exist_ok=True)
        png = subprocess.run(["rsvg-convert"], input={**PICTURES, **BANNERS}[name]().encode(), stdout=subprocess.PIPE, check=True).stdout
        crop = ["-crop", str(MARGIN), "0", "2048", "420"] if name == "clouds" else []
        subprocess.run(["cwebp", "-quiet", *crop, "-q", "96", "-m", "6", "-alpha_q", "90", "-o", folder / f"{name}.webp", "--", "-"],
                       input=png, check=True)


if __name__ == "__main__":
    main()
