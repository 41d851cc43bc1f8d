#!/usr/bin/env python3
"""Draws the pictures of the sample story: ./draw.py [NAME...]

Each function below returns an SVG drawing; rsvg-convert, cwebp and convert turn it into ../pictures/NAME.webp. The
backgrounds are wide enough for a landscape window; a phone held upright sees their middle third.
"""
import math
import random
import subprocess
import sys
from pathlib import Path

W, H = 2276, 1280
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
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), stars(1, 260, 620),
               f'<ellipse cx="{MID + 260}" cy="850" rx="1100" ry="330" fill="url(#sun)"/>',
               defs=linear("sky", (0, "#0c1230"), (.28, "#1d2b5a"), (.47, "#5a4470"), (.6, "#c46a5c"), (.67, "#f5b06a"),
                           (1, "#f5b06a")) +
               radial("sun", (0, "#ffe0a0", .85), (.35, "#ffb76b", .4), (1, "#ff9a60", 0)))


def sky_night():
    rng = random.Random(5)
    band = "".join(circle(f"{x:.0f}", f"{560 - x * .22 + rng.gauss(0, 46):.0f}", f"{.6 + rng.random():.1f}", CREAM,
                          f'opacity="{rng.random() * .5:.2f}"') for x in (rng.random() * W for _ in range(420)))
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), band, stars(2, 420, 800), moon(MID + 150, 270, 62),
               defs=linear("sky", (0, "#060a1b"), (.35, "#0f2145"), (.6, "#20506a"), (.66, "#3b7580"), (1, "#3b7580")) + HALO)


def sky_dawn():
    rays = "".join(path(f"M{MID + 90},850 L{MID + 90 + 1900 * math.cos(a):.0f},{850 - 1900 * math.sin(a):.0f} "
                        f"L{MID + 90 + 1900 * math.cos(a + .09):.0f},{850 - 1900 * math.sin(a + .09):.0f} Z",
                        "#fff2cf", 'opacity=".09"') for a in (i * .21 + .07 for i in range(15)))
    return svg(W, H, rect(0, 0, W, H, "url(#sky)"), stars(3, 60, 300), rays,
               f'<ellipse cx="{MID + 90}" cy="850" rx="1200" ry="520" fill="url(#sun)"/>',
               circle(MID + 90, 842, 74, "#fff6dc"),
               defs=linear("sky", (0, "#2f4c7e"), (.3, "#7f86a8"), (.5, "#eaa98d"), (.66, "#ffdca0"), (1, "#ffdca0")) +
               radial("sun", (0, "#fff0c4", .95), (.3, "#ffd592", .5), (1, "#ffb983", 0)))


def clouds():
    """Seamless from side to side, so that it can drift for ever."""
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
    return svg(width, height, *parts, defs='<filter id="soft" filterUnits="userSpaceOnUse" x="-200" y="0" width="2448" '
                                           'height="420"><feGaussianBlur stdDeviation="14 5"/></filter>')


def sea(surface, deep, glow, seed):
    rng = random.Random(seed)
    parts = [rect(0, 0, W, 460, "url(#sea)")]
    for _ in range(150):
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


def glints(seed):
    """One frame of the light that plays on the water."""
    rng = random.Random(seed)
    parts = []
    for _ in range(46):
        y = 8 + rng.random() ** 1.4 * 380
        length = 20 + y * .35 * rng.random()
        x = 560 + rng.gauss(0, 80 + y * .5)
        parts.append(rect(f"{x - length / 2:.0f}", f"{y:.0f}", f"{length:.0f}", f"{1.5 + y / 110:.1f}", "#fff0cc",
                          f'rx="2" opacity="{.2 + rng.random() * .5:.2f}"'))
    return svg(1120, 400, *parts)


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


def grass():
    rng = random.Random(4)
    blades = []
    for _ in range(620):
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
    """Inside the lantern at the top of the tower, the great lens in the middle."""
    panes = []
    for i in range(-6, 7):
        x0, x1 = MID + i * 190 - 84, MID + i * 190 + 84
        panes.append(path(f"M{x0},830 L{x0},250 Q{(x0 + x1) / 2},150 {x1},250 L{x1},830 Z", "url(#night)"))
        panes.append(line(f"M{x0},540 L{x1},540", "#1b1a33", 10))
    rings = "".join(f'<ellipse cx="{MID}" cy="590" rx="{178 - i * 17}" ry="{262 - i * 25}" fill="none" stroke="{c}" '
                    f'stroke-width="{9 - i * .5}" opacity="{.35 + i * .06:.2f}"/>'
                    for i, c in zip(range(10), ["#ffe7b5", "#ffc978"] * 5))
    gears = ""
    for gx, gy, r, n in ((MID - 150, 985, 74, 14), (MID - 30, 1040, 50, 10), (MID + 110, 990, 92, 18)):
        teeth = " ".join(f"{'M' if k == 0 else 'L'}{gx + (r + (12 if k % 4 < 2 else 0)) * math.cos(k * math.pi / n / 2):.1f},"
                         f"{gy + (r + (12 if k % 4 < 2 else 0)) * math.sin(k * math.pi / n / 2):.1f}" for k in range(4 * n))
        gears += path(teeth + "Z", "#8d5a3c") + circle(gx, gy, r * .7, "#5b3836") + circle(gx, gy, r * .2, "#e9b06c")
    return svg(W, H, rect(0, 0, W, H, "#231e36"), *panes, rect(0, 0, W, 170, "#17142a"),
               path(f"M0,830 L{W},830 L{W},1280 L0,1280 Z", "url(#floor)"),
               rect(0, 815, W, 26, "#4a3550"),
               circle(MID, 590, 760, "url(#lamp)"),
               path(f"M{MID - 250},900 L{MID + 250},900 L{MID + 210},1110 L{MID - 210},1110 Z", "#3a2637"), gears,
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
    for _ in range(26):
        y = 900 + rng.random() ** 1.2 * 340
        x, rx = rng.random() * W, 30 + (y - 860) * .35 * (0.4 + rng.random())
        if abs(x - MID) < (y - 800) * .5: continue
        pools += (f'<ellipse cx="{x:.0f}" cy="{y:.0f}" rx="{rx:.0f}" ry="{rx * .17:.0f}" fill="#5f9aa6" opacity=".55"/>'
                  f'<ellipse cx="{x + rx * .1:.0f}" cy="{y + 2:.0f}" rx="{rx * .45:.0f}" ry="{rx * .05:.0f}" fill="{CREAM}" opacity=".65"/>')
    ribs = ""
    for i in range(9):
        x, tall = MID + 330 + i * 62, 250 - abs(i - 3) * 26
        ribs += line(f"M{x},940 Q{x - 70},{940 - tall * .6:.0f} {x - 8},{940 - tall:.0f}", "#0b1330", 15)
        ribs += line(f"M{x - 30},{940 - tall * .55:.0f} Q{x - 46},{940 - tall * .75:.0f} {x - 12},{940 - tall + 6:.0f}", "#4d8794", 3, 'opacity=".7"')
    ribs += line(f"M{MID + 270},948 L{MID + 900},936", "#0b1330", 24)
    far = path(ridge(33, 850, 30, 140), "#1d4560") + path(ridge(34, 880, 34, 200), "#173650")
    road = path(f"M{MID - 18},846 L{MID + 22},846 Q{MID + 60},990 {MID + 330},1280 L{MID - 330},1280 Q{MID - 40},990 {MID - 18},846 Z", "url(#road)")
    stones = ""
    for i in range(13):
        y = 862 + i * i * 2.5
        half = 14 + (y - 846) * .62
        stones += "".join(f'<ellipse cx="{MID + side * half + 4:.0f}" cy="{y:.0f}" rx="{4 + i * 2.1:.0f}" ry="{3 + i * 1.3:.0f}" fill="#0d1a38"/>'
                          for side in (-1, 1))
    return svg(W, H, far, path(ridge(35, 905, 20, 260), "url(#sand)"), road, pools, stones, ribs,
               defs=linear("sand", (0, "#2c5a6b"), (.25, "#1b3c57"), (1, "#0b1230")) +
               linear("road", (0, "#9cc4bd"), (.35, "#4f8690", .8), (1, "#1f4258", .5)))


def far_light():
    """The lighthouse as it is seen from the bottom of the sea."""
    return svg(420, 420, path("M120,420 Q150,350 190,344 L232,344 Q280,356 310,420 Z", "#10203f"),
               lighthouse_shape(210, 348, .2), defs=LAMP)


def wall(x, y, w, h, fill, seed):
    rng = random.Random(seed)
    weed = "".join(line(f"M{x + rng.random() * w:.0f},{y + 2} q{rng.gauss(0, 8):.0f},{14 + rng.random() * 30:.0f} {rng.gauss(0, 6):.0f},{30 + rng.random() * 46:.0f}",
                        "#2f6b62", 5, 'opacity=".8"') for _ in range(int(w / 22)))
    return rect(x, y, w, h, fill) + weed


def village():
    """Hale, forty years under water: roofs, a street, the chapel with its bell."""
    def house(x, foot, w, h, tone, seed, lit=False):
        roof = path(f"M{x - 18},{foot - h} L{x + w * .5:.0f},{foot - h - w * .55:.0f} L{x + w + 18},{foot - h} Z", "#0c1938")
        windows = "".join(rect(x + w * k - 13, foot - h * .62, 26, 38, "#0a1228") for k in (.28, .72))
        return wall(x, foot - h, w, h, tone, seed) + roof + windows
    row = "".join([house(MID - 1050, 960, 250, 170, "#1c3f58", 1), house(MID - 740, 940, 210, 150, "#1a3a55", 2),
                   house(MID - 470, 985, 240, 190, "#214a61", 3), house(MID + 420, 970, 230, 180, "#1e435c", 4),
                   house(MID + 720, 945, 220, 150, "#1a3a55", 5), house(MID + 980, 975, 260, 190, "#1c3f58", 6)])
    x = MID + 40
    chapel = (wall(x - 150, 640, 300, 350, "#2a5b70", 7) + wall(x - 62, 330, 124, 330, "#316778", 8) +
              path(f"M{x - 84},338 L{x},150 L{x + 84},338 Z", "#0f2244") + line(f"M{x},152 L{x},92 M{x - 20},116 L{x + 20},116", "#0f2244", 9) +
              path(f"M{x - 38},500 L{x - 38},410 Q{x},352 {x + 38},410 L{x + 38},500 Z", "#081029") +
              path(f"M{x - 24},478 Q{x - 18},414 {x},410 Q{x + 18},414 {x + 24},478 Z", "#c58b4b") + circle(x, 482, 7, "#e9b86f") +
              path(f"M{x - 170},648 L{x - 62},560 L{x + 62},560 L{x + 170},648 Z", "#0f2244") +
              path(f"M{x - 46},990 L{x - 46},840 Q{x},768 {x + 46},840 L{x + 46},990 Z", "#081029") +
              circle(x, 716, 34, "#081029") + line(f"M{x},684 L{x},748 M{x - 32},716 L{x + 32},716", "#2a5b70", 5) +
              rect(x + 62, 640, 88, 350, "#060c22", 'opacity=".35"') + rect(x + 22, 338, 40, 222, "#060c22", 'opacity=".35"'))
    ground = path(ridge(44, 985, 16, 240), "url(#sand)")
    street = path(f"M{MID - 10},980 L{MID + 90},980 L{MID + 380},1280 L{MID - 330},1280 Z", "#6fa5a6", 'opacity=".28"')
    return svg(W, H, row, chapel, ground, street,
               defs=linear("sand", (0, "#2d5c6b"), (.3, "#183650"), (1, "#0a1029")))


def kelp():
    """Seaweed that still stands as if the water were there; it frames the street and leaves its middle free."""
    rng = random.Random(14)
    parts = []
    for _ in range(44):
        x = MID + rng.choice([-1, 1]) * (350 + rng.random() ** .8 * 780)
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
    """Under the bell, looking up at it and out to sea."""
    x = MID
    arch = f"M{x - 330},1010 L{x - 330},470 Q{x - 300},170 {x},150 Q{x + 300},170 {x + 330},470 L{x + 330},1010 Z"
    bricks = ""
    rng = random.Random(9)
    for row in range(19):
        for col in range(-9, 10):
            bx = x + col * 130 + (row % 2) * 65
            bricks += rect(f"{bx + 4}", row * 68 + 4, 122, 60, "#5c93a0", f'rx="6" opacity="{.05 + rng.random() * .13:.2f}"')
    bell = (path(f"M{x - 190},640 C{x - 150},600 {x - 140},500 {x - 128},410 C{x - 116},320 {x - 60},286 {x},284 "
                 f"C{x + 60},286 {x + 116},320 {x + 128},410 C{x + 140},500 {x + 150},600 {x + 190},640 Z", "url(#bronze)") +
            path(f"M{x - 196},636 L{x + 196},636 L{x + 184},672 L{x - 184},672 Z", "#8a5430") +
            line(f"M{x - 138},520 Q{x},548 {x + 138},520 M{x - 146},556 Q{x},584 {x + 146},556", "#6f4028", 6) +
            circle(x, 704, 34, "#5d3827") + line(f"M{x},150 L{x},290", "#1b1530", 26) +
            line(f"M{x - 250},206 L{x + 250},206", "#2a1f33", 40) + line(f"M{x + 12},704 C{x + 30},860 {x - 14},980 {x + 8},1180", "#c9a877", 11))
    return svg(W, H, rect(0, 0, W, H, "#16304a"), bricks, path(arch, "url(#out)"),
               path(f"M{x - 330},760 L{x + 330},760 L{x + 330},1010 L{x - 330},1010 Z", "#1b4258"),
               circle(x + 190, 420, 44, CREAM), circle(x + 190, 420, 230, "url(#halo)"),
               line(arch.replace(" Z", ""), "#0c1b35", 26), bell,
               rect(0, 1010, W, 270, "url(#floor)"), rect(0, 1000, W, 18, "#4d8492", 'opacity=".5"'),
               defs=linear("out", (0, "#0b1533"), (.6, "#2a5f78"), (1, "#4b8791")) + linear("floor", (0, "#1f4660"), (1, "#081026")) +
               linear("bronze", (0, "#7d4a2c"), (.3, "#f0bd75"), (.55, "#b87840"), (1, "#5b3526"), across=True) + HALO)


# ---------------------------------------------------------------- people

def eyes(x, y, gap, color, mood):
    """Two small eyes; `mood` is calm, glad or worried."""
    out = ""
    for side in (-1, 1):
        ex = x + side * gap
        if mood == "glad":
            out += line(f"M{ex - 10},{y + 3} Q{ex},{y - 9} {ex + 10},{y + 3}", color, 5)
        else:
            out += f'<ellipse cx="{ex}" cy="{y}" rx="6" ry="{8 if mood == "worried" else 7}" fill="{color}"/>'
            out += circle(ex + 2, y - 3, 2, "#fff6e2")
        tilt = {"calm": 0, "glad": -2, "worried": 6}[mood] * side
        out += line(f"M{ex - 12},{y - 21 - tilt} L{ex + 12},{y - 21 + tilt}", color, 4, 'opacity=".8"')
    return out


def mouth(x, y, color, mood):
    d = {"calm": f"M{x - 11},{y} Q{x},{y + 3} {x + 11},{y}", "glad": f"M{x - 16},{y - 3} Q{x},{y + 14} {x + 16},{y - 3}",
         "worried": f"M{x - 10},{y + 4} Q{x},{y - 5} {x + 10},{y + 4}"}[mood]
    return line(d, color, 5)


def marta(mood):
    """The keeper: an old woman like a bell in a heavy coat, white plait, a bunch of keys."""
    x = 300
    coat = f"M{x - 96},392 C{x - 150},430 {x - 190},640 {x - 236},1100 L{x + 236},1100 C{x + 190},640 {x + 150},430 {x + 96},392 Z"
    return svg(600, 1100,
               path(f"M{x - 92},250 C{x - 118},120 {x - 50},84 {x},84 C{x + 50},84 {x + 118},120 {x + 92},250 C{x + 110},330 {x + 70},392 {x},400 "
                    f"C{x - 70},392 {x - 110},330 {x - 92},250 Z", "#d8d3d6"),
               path(coat, "url(#coat)"), path(f"M{x + 30},400 C{x + 40},640 {x + 40},900 {x + 40},1100 L{x + 236},1100 C{x + 190},640 {x + 150},430 {x + 96},392 Z",
                                              "#0a0f2a", 'opacity=".35"'),
               path(f"M{x - 40},330 L{x + 40},330 L{x + 44},420 L{x - 44},420 Z", "#c08a6f"),
               f'<ellipse cx="{x}" cy="256" rx="72" ry="88" fill="#dba888"/>',
               path(f"M{x + 14},172 C{x + 60},180 {x + 76},240 {x + 70},290 C{x + 60},326 {x + 34},342 {x + 14},343 C{x + 44},300 {x + 40},220 {x + 14},172 Z", "#8c5a58", 'opacity=".35"'),
               path(f"M{x - 84},244 C{x - 84},150 {x - 40},118 {x + 6},120 C{x + 60},122 {x + 84},170 {x + 82},240 C{x + 60},196 {x + 24},176 {x - 10},176 C{x - 44},180 {x - 70},204 {x - 84},244 Z", "#eee9e6"),
               line(f"M{x + 78},300 C{x + 112},380 {x + 70},430 {x + 92},500 C{x + 104},540 {x + 84},570 {x + 90},600", "#eee9e6", 34),
               "".join(line(f"M{x + 74 + (i % 2) * 10},{372 + i * 36} l26,16", "#c3bcc4", 5) for i in range(6)),
               rect(x + 74, 596, 34, 14, "#a8433b", 'rx="5"'),
               eyes(x - 2, 262, 30, "#33263b", mood), mouth(x - 2, 312, "#7b3f45", mood),
               line(f"M{x - 4},268 q-8,18 2,22", "#a8705e", 4),
               line(f"M{x - 48},288 q8,8 18,6 M{x + 32},294 q10,2 16,-6", "#b57a66", 3),
               path(f"M{x - 108},404 C{x - 60},372 {x + 60},372 {x + 108},404 C{x + 76},470 {x + 20},486 {x - 8},484 C{x - 50},480 {x - 92},450 {x - 108},404 Z", "#a8433b"),
               path(f"M{x - 8},484 C{x + 20},486 {x + 76},470 {x + 108},404 L{x + 84},392 C{x + 60},440 {x + 20},456 {x - 8},456 Z", "#6d2a37"),
               "".join(circle(x - 6, 560 + i * 110, 11, "#e3ad63") for i in range(5)),
               path(f"M{x - 150},560 C{x - 176},700 {x - 150},820 {x - 90},846 L{x - 58},800 C{x - 96},760 {x - 104},660 {x - 96},570 Z", "#22305c"),
               circle(x - 68, 826, 25, "#dba888"), line(f"M{x - 66},850 a22,22 0 1 0 1,0", "#e3ad63", 5),
               "".join(line(f"M{x - 66 + d},{892} l{d},46", "#e3ad63", 7) for d in (-12, 0, 12)),
               path(f"M{x - 96},392 C{x - 150},430 {x - 190},640 {x - 236},1100", "none", 'stroke="#ffc27a" stroke-width="7" opacity=".75"'),
               defs=linear("coat", (0, "#33477c"), (1, "#151d47")))


def ida(mood):
    """The girl from the mainland: small, hooded, always about to run."""
    x = 270
    cloak = f"M{x - 84},470 C{x - 130},520 {x - 150},760 {x - 190},1000 L{x + 186},1000 C{x + 150},760 {x + 130},520 {x + 84},470 Z"
    return svg(560, 1000,
               path(f"M{x - 118},330 C{x - 130},190 {x - 60},130 {x + 6},116 C{x + 80},130 {x + 130},200 {x + 116},330 C{x + 112},430 {x + 70},500 {x},506 "
                    f"C{x - 70},500 {x - 112},430 {x - 118},330 Z", "#b98a2f"),
               path(cloak, "url(#cloak)"),
               f'<ellipse cx="{x}" cy="336" rx="80" ry="92" fill="#9c6649"/>',
               path(f"M{x + 10},246 C{x + 66},256 {x + 84},320 {x + 76},372 C{x + 64},408 {x + 40},424 {x + 14},427 C{x + 50},380 {x + 44},300 {x + 10},246 Z", "#4d2a38", 'opacity=".4"'),
               path(f"M{x - 82},330 C{x - 92},240 {x - 40},214 {x + 4},216 C{x + 60},216 {x + 92},250 {x + 82},330 C{x + 70},290 {x + 50},268 {x + 22},262 "
                    f"C{x + 10},286 {x - 20},296 {x - 44},280 C{x - 60},292 {x - 74},306 {x - 82},330 Z", "#231a2b"),
               eyes(x - 2, 344, 32, "#1c1422", mood), mouth(x - 2, 394, "#5a2a32", mood),
               line(f"M{x - 2},352 q-6,12 2,16", "#744634", 4),
               circle(x - 46, 374, 10, "#c5644f", 'opacity=".4"'), circle(x + 42, 374, 10, "#c5644f", 'opacity=".4"'),
               path(f"M{x - 118},330 C{x - 130},190 {x - 60},130 {x + 6},116 C{x + 80},130 {x + 130},200 {x + 116},330 C{x + 112},430 {x + 70},500 {x},506 "
                    f"C{x - 70},500 {x - 112},430 {x - 118},330 Z M{x - 92},336 C{x - 86},410 {x - 50},450 {x},454 C{x + 50},450 {x + 86},410 {x + 90},336 "
                    f"C{x + 92},250 {x + 50},198 {x},196 C{x - 50},198 {x - 92},250 {x - 92},336 Z", "url(#hood)", 'fill-rule="evenodd"'),
               path(f"M{x - 60},478 L{x},520 L{x + 60},478 L{x + 40},560 L{x},536 L{x - 40},560 Z", "#7a5423"),
               path(f"M{x + 90},600 C{x + 150},640 {x + 168},720 {x + 150},770 L{x + 112},760 C{x + 118},710 {x + 96},670 {x + 66},650 Z", "#8d6526"),
               circle(x + 132, 778, 20, "#9c6649"),
               line(f"M{x + 132},790 a26,30 0 0 1 0,52", "#d8c9a8", 4), circle(x + 132, 890, 120, "url(#lamp)"),
               path(f"M{x + 106},850 L{x + 158},850 L{x + 166},930 L{x + 98},930 Z", "#ffdf9c"),
               line(f"M{x + 106},850 L{x + 98},930 M{x + 132},850 L{x + 132},930 M{x + 158},850 L{x + 166},930", "#3c2a2e", 5),
               rect(x + 92, 926, 80, 16, "#3c2a2e", 'rx="4"'), path(f"M{x + 100},852 Q{x + 132},820 {x + 164},852 Z", "#3c2a2e"),
               path(f"M{x + 84},470 C{x + 130},520 {x + 150},760 {x + 186},1000", "none", 'stroke="#ffd58a" stroke-width="6" opacity=".6"'),
               defs=linear("cloak", (0, "#c9992f"), (1, "#5a3a22")) + linear("hood", (0, "#e5b548"), (1, "#a3742a")) + LAMP)


# ---------------------------------------------------------------- things

def spyglass():
    return svg(360, 200, path("M20,120 L120,96 L132,140 L30,160 Z", "#6f4028"), path("M112,88 L226,60 L242,118 L128,150 Z", "url(#brass)"),
               path("M216,48 L330,18 L352,92 L240,130 Z", "url(#brass)"), line("M226,54 L244,124 M332,20 L352,92", "#ffe2a8", 6),
               defs=linear("brass", (0, "#ffd890"), (.5, "#c98d45"), (1, "#6f4028")))


def music_box():
    return svg(360, 300, path("M40,130 L320,130 L300,270 L60,270 Z", "#7a3a34"), path("M40,130 L320,130 L312,176 L48,176 Z", "#a8504a"),
               path("M30,128 L60,40 L300,40 L330,128 Z", "#93423d"), rect(160, 150, 40, 46, "#f0bd75", 'rx="6"'),
               circle(180, 92, 26, "none", 'stroke="#f0bd75" stroke-width="7"'), line("M180,66 l0,52 M154,92 l52,0", "#f0bd75", 5),
               line("M318,206 l34,-8 l0,-30", "#e3ad63", 8), circle(352, 162, 9, "#f0bd75"))


def beat_bar():
    return svg(640, 150, rect(5, 5, 630, 140, "#0d1533", 'rx="70" opacity=".85"'), rect(5, 5, 630, 140, "none", 'rx="70" stroke="#7fb0b3" stroke-width="5" opacity=".8"'),
               line("M60,75 L580,75", "#7fb0b3", 4, 'opacity=".45" stroke-dasharray="2 18"'))


def beat_mark():
    return svg(120, 120, circle(60, 60, 52, "none", f'stroke="{AMBER}" stroke-width="9"'), circle(60, 60, 10, AMBER))


def beat_bell():
    return svg(90, 90, path("M12,66 C22,56 22,14 45,12 C68,14 68,56 78,66 Z", "#ffffff"), circle(45, 75, 9, "#ffffff"), circle(45, 10, 6, "#ffffff"))


PICTURES = {
    "sky-dusk": sky_dusk, "sky-night": sky_night, "sky-dawn": sky_dawn, "clouds": clouds, "sea-dusk": sea_dusk, "sea-dawn": sea_dawn,
    "glints-1": lambda: glints(1), "glints-2": lambda: glints(2), "glints-3": lambda: glints(3), "glints-4": lambda: glints(4),
    "rock": rock, "grass": grass, "beam": beam, "lamp-room": lamp_room, "sea-road": sea_road, "far-light": far_light,
    "village": village, "kelp": kelp, "belfry": belfry,
    **{f"marta-{m}": (lambda m=m: marta(m)) for m in ("calm", "glad", "worried")},
    **{f"ida-{m}": (lambda m=m: ida(m)) for m in ("calm", "glad", "worried")},
    "spyglass": spyglass, "music-box": music_box, "beat-bar": beat_bar, "beat-mark": beat_mark, "beat-bell": beat_bell,
}


THUMBNAILS = {"episode-1": ("sky-dusk", "sea-dusk", "rock"), "episode-2": ("sky-night", "village", "kelp")}


def thumbnail(folder, name):
    """The middle of a place, made of its pictures."""
    layers = []
    for layer in THUMBNAILS[name]:
        layers += [folder / f"{layer}.webp", "-gravity", "south", "-composite"]
    subprocess.run(["convert", *layers[:1], *layers[4:], "-gravity", "center", "-crop", "1200x675+0-60", "+repage", "-resize", "640x360",
                    "-quality", "85", folder / f"{name}.webp"], check=True)


def main():
    folder = Path(__file__).resolve().parent.parent / "pictures"
    folder.mkdir(exist_ok=True)
    for name in sys.argv[1:] or [*PICTURES, *THUMBNAILS]:
        if name in THUMBNAILS:
            thumbnail(folder, name)
            continue
        png = subprocess.run(["rsvg-convert"], input=PICTURES[name]().encode(), stdout=subprocess.PIPE, check=True).stdout
        subprocess.run(["cwebp", "-quiet", "-q", "88", "-m", "6", "-alpha_q", "90", "-o", folder / f"{name}.webp", "--", "-"],
                       input=png, check=True)


if __name__ == "__main__":
    main()
