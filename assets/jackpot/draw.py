#!/usr/bin/env python3
"""Draws the pictures of the jackpot: ./draw.py [NAME...]

Each entry is the inside of an SVG drawing with its size in units of the screen; rsvg-convert and cwebp turn it into
NAME.webp beside this file.
"""
import math
import random
import subprocess
import sys
from pathlib import Path

HERE = Path(__file__).parent
INK, NIGHT, LACQUER, WINE, BRASS, GOLD, CREAM = "#1A1018", "#12131B", "#8E2740", "#3A0F20", "#B67F3B", "#F5CF86", "#F8EDD6"

DEFS = f"""
<linearGradient id="lacquer" x2="0" y2="1"><stop stop-color="#B23852"/><stop offset=".25" stop-color="{LACQUER}"/>
  <stop offset="1" stop-color="{WINE}"/></linearGradient>
<linearGradient id="brass" x2="0" y2="1"><stop stop-color="#FBE3AE"/><stop offset=".35" stop-color="{BRASS}"/>
  <stop offset=".6" stop-color="#8A5A26"/><stop offset="1" stop-color="#D9A659"/></linearGradient>
<linearGradient id="paper" x2="0" y2="1"><stop stop-color="#EADABB"/><stop offset=".5" stop-color="#FFF8E8"/>
  <stop offset="1" stop-color="#EADABB"/></linearGradient>
<linearGradient id="wood" x2="0" y2="1"><stop stop-color="#A4622F"/><stop offset="1" stop-color="#5B2F17"/></linearGradient>
<linearGradient id="gold" x2="0" y2="1"><stop stop-color="#FFE9A8"/><stop offset=".55" stop-color="#F2B64C"/>
  <stop offset="1" stop-color="#C67E22"/></linearGradient>
<linearGradient id="token" x2="0" y2="1"><stop stop-color="#C3CAFF"/><stop offset=".55" stop-color="#8C95F0"/>
  <stop offset="1" stop-color="#5A62C8"/></linearGradient>
<radialGradient id="ball" cx=".36" cy=".3" r=".8"><stop stop-color="#FFB1BE"/><stop offset=".3" stop-color="#E4526F"/>
  <stop offset="1" stop-color="#6E1630"/></radialGradient>
<radialGradient id="lit"><stop stop-color="#FFF7DC"/><stop offset=".3" stop-color="#FFD98C"/>
  <stop offset=".42" stop-color="#FFB44E" stop-opacity=".55"/><stop offset="1" stop-color="#FF9A3C" stop-opacity="0"/></radialGradient>
"""


def around(count, radius, turn=-90.0, cx=0.0, cy=0.0):
    angles = (math.radians(turn + 360 * i / count) for i in range(count))
    return [(cx + radius * math.cos(a), cy + radius * math.sin(a)) for a in angles]


def star(outer, inner, cx=0.0, cy=0.0):
    tips, dents = around(5, outer, cx=cx, cy=cy), around(5, inner, turn=-54, cx=cx, cy=cy)
    return "M" + " L".join(f"{x:.1f} {y:.1f}" for pair in zip(tips, dents) for x, y in pair) + " Z"


def circle(x, y, r, fill, more=""):
    return f'<circle cx="{x:.1f}" cy="{y:.1f}" r="{r}" fill="{fill}" {more}/>'


def box(x, y, w, h, r, fill, more=""):
    return f'<rect x="{x}" y="{y}" width="{w}" height="{h}" rx="{r}" fill="{fill}" {more}/>'


def path(d, fill="none", more=""):
    return f'<path d="{d}" fill="{fill}" {more}/>'


def line(d, color, width, more=""):
    return path(d, "none", f'stroke="{color}" stroke-width="{width}" stroke-linecap="round" stroke-linejoin="round" {more}')


# ---------------------------------------------------------------- symbols, 100 units wide, their middle at 0 0

EDGE = f'stroke="{INK}" stroke-width="3.4" stroke-linejoin="round"'


def face(y=6, apart=13, cheeks="#F39A8C"):
    """Eyes, cheeks and a smile."""
    eyes = "".join(f'<ellipse cx="{s * apart}" cy="{y}" rx="3.8" ry="5.4" fill="{INK}"/>' +
                   circle(s * apart + 1.4, y - 2, 1.5, "#fff") + circle(s * (apart + 8), y + 9, 4.6, cheeks, 'opacity=".75"')
                   for s in (-1, 1))
    return eyes + line(f"M-6 {y + 9} Q0 {y + 15} 6 {y + 9}", INK, 2.6)


def cherry():
    fruit = "".join(circle(x, y, 18, "url(#ball)", EDGE) + line(f"M{x - 9} {y - 5} Q{x - 7} {y - 11} {x - 1} {y - 11}", "#fff", 3.2, 'opacity=".8"')
                    for x, y in ((-20, 22), (20, 27)))
    return (line("M-20 6 C-16 -14 -4 -26 10 -36 M20 11 C22 -8 18 -24 10 -36", "#4C7A35", 5) + fruit +
            path("M10 -36 C18 -52 38 -50 44 -40 C34 -28 20 -28 10 -36 Z", "#7DB04A", EDGE))


def heart():
    return (path("M0 40 C-34 16 -44 2 -44 -14 C-44 -40 -10 -44 0 -20 C10 -44 44 -40 44 -14 C44 2 34 16 0 40 Z", "url(#ball)", EDGE) +
            line("M-32 -12 Q-31 -27 -19 -28", "#fff", 6, 'opacity=".85"'))


def lemon():
    return ('<g transform="rotate(-24)">' +
            path("M-46 2 C-42 -2 -40 -6 -36 -12 C-24 -30 22 -32 34 -10 C38 -4 42 -3 46 2 C42 6 39 8 36 14 C24 32 -24 32 -36 14 C-39 8 -42 6 -46 2 Z",
                 "#F7D23E", EDGE) +
            path("M-30 12 C-18 26 20 26 32 10 C20 18 -12 20 -30 12 Z", "#DDA323", 'opacity=".8"') +
            line("M-24 -10 Q-12 -20 4 -19", "#FFF6C4", 6) + "</g>" +
            path("M28 -26 C32 -42 46 -44 50 -40 C48 -28 38 -22 28 -26 Z", "#7DB04A", EDGE))


def rabbit():
    ears = "".join(f'<g transform="rotate({s * 12} {s * 14} -10)"><ellipse cx="{s * 14}" cy="-28" rx="9.5" ry="21" fill="#FFFDF8" {EDGE}/>'
                   f'<ellipse cx="{s * 14}" cy="-26" rx="4" ry="14" fill="#F4A9B0"/></g>' for s in (-1, 1))
    return (ears + f'<ellipse cy="15" rx="33" ry="28" fill="#FFFDF8" {EDGE}/>' + face(11, 14, "#F4A9B0") +
            path("M-4 17 H4 L0 21 Z", "#E4526F"))


def quorin():
    """A spirit that carries its own lamp."""
    return (line("M0 -18 C2 -30 10 -32 12 -38", INK, 4) + circle(13, -40, 9, "#FFD98C", EDGE) + circle(11, -42, 3, "#fff") +
            path("M-36 20 C-40 -8 -24 -22 0 -22 C24 -22 40 -8 36 20 C35 34 28 42 20 36 C14 44 6 44 0 37 C-6 44 -14 44 -20 36 C-28 42 -35 34 -36 20 Z",
                 "#55B9B2", EDGE) +
            path("M-28 4 C-26 -8 -14 -15 -2 -15", "none", 'stroke="#BDEBE3" stroke-width="5" stroke-linecap="round"') +
            face(8, 14, "#F2A36B"))


def kun():
    return (f'<ellipse cy="12" rx="31" ry="29" fill="#F6CFA8" {EDGE}/>' +
            path("M-33 6 C-36 -22 -18 -32 0 -32 C18 -32 36 -22 33 6 C28 -4 22 -8 12 -8 C0 -8 -20 -8 -33 6 Z", "#4A3328", EDGE) +
            path("M-33 -10 C-32 -36 -14 -44 2 -44 C20 -44 33 -32 33 -10 C14 -18 -14 -18 -33 -10 Z", "#4C62B8", EDGE) +
            path("M12 -15 C26 -16 42 -12 46 -4 C36 -6 24 -7 10 -8 Z", "#35468C", EDGE) + circle(2, -44, 4, GOLD, EDGE) + face(10))


def chan():
    bow = "".join(path(f"M{22} -30 C{22 + s * 8} -48 {22 + s * 22} -46 {22 + s * 21} -32 C{22 + s * 21} -20 {22 + s * 8} -18 22 -30 Z", "#E4526F", EDGE) for s in (-1, 1))
    return (path("M-38 34 C-46 -10 -30 -38 0 -38 C30 -38 46 -10 38 34 C32 42 -32 42 -38 34 Z", "#C9673A", EDGE) +
            f'<ellipse cy="12" rx="29" ry="28" fill="#FBDDBE" {EDGE}/>' +
            path("M-31 10 C-32 -16 -18 -28 2 -28 C20 -28 32 -16 31 10 C24 4 18 -4 14 -14 C4 -2 -16 2 -31 10 Z", "#DB7A49", EDGE) +
            bow + circle(22, -31, 5, "#B92C4B", EDGE) + face(12))


def seven():
    digit = "M-32 -40 H34 V-24 C16 -2 8 18 7 42 H-18 C-16 16 -8 -4 8 -20 H-16 V-10 H-32 Z"
    return (path(digit, "url(#gold)", f'stroke="{INK}" stroke-width="11" stroke-linejoin="round"') +
            path(digit, "url(#gold)", 'stroke="#E4526F" stroke-width="5" stroke-linejoin="round"') +
            line("M-26 -34 H26", "#FFF6D6", 4))


# ---------------------------------------------------------------- the machine

BULBS = ([(38 + 484 * i / 12, 132 - 98 * math.sin(math.pi * i / 12) ** .8) for i in range(13)] +
         [(x, 176 + i * 46) for x in (27, 533) for i in range(9)])


def machine():
    """640 x 620. The reels show through nothing: they are drawn over their three dark places."""
    arch = "M24 170 C24 20 150 14 280 14 C410 14 536 20 536 170 Z"
    wells = "".join(box(50 + 156 * i, 188, 150, 294, 12, "#0B0710") for i in range(3))
    knobs = "".join(circle(125 + 156 * i, 528, 27, "url(#brass)") + circle(125 + 156 * i, 528, 21, "#4A1526") for i in range(3))
    pointers = path("M36 322 L54 335 L36 348 Z M526 322 L508 335 L526 348 Z", GOLD, f'stroke="{INK}" stroke-width="2"')
    return ('<filter id="soft" x="-.2" y="-.2" width="1.4" height="1.4"><feGaussianBlur stdDeviation="9"/></filter>'
            '<g filter="url(#soft)" opacity=".6">' + box(16, 160, 528, 446, 40, "#000") + "</g>" +
            path(arch, "url(#lacquer)", 'stroke="url(#brass)" stroke-width="8"') +
            path("M70 150 C76 62 180 50 280 50 C380 50 484 62 490 150 Z", "#2A0C18", 'opacity=".75"') +
            "".join(path(star(o, o * .45, x, y), "url(#gold)", f'stroke="{INK}" stroke-width="3" stroke-linejoin="round"')
                    for o, x, y in ((40, 280, 102), (23, 194, 110), (23, 366, 110), (13, 132, 120), (13, 428, 120))) +
            box(8, 150, 544, 448, 40, "url(#lacquer)", 'stroke="url(#brass)" stroke-width="8"') +
            box(14, 156, 532, 20, 10, "#fff", 'opacity=".1"') +
            box(38, 176, 484, 318, 24, "url(#brass)") + box(44, 182, 472, 306, 18, INK) + wells + pointers +
            box(60, 500, 440, 56, 28, "#2A0C18", 'opacity=".6"') + knobs +
            box(120, 568, 320, 16, 8, "#0B0710") + box(120, 582, 320, 5, 2, GOLD, 'opacity=".6"') +
            "".join(circle(x, y, 7, "#7A4A22", f'stroke="{INK}" stroke-width="2"') + circle(x - 2, y - 2, 2, "#C99A5C") for x, y in BULBS) +
            box(548, 318, 22, 84, 8, "url(#brass)"))


def lamps(first):
    return "".join(circle(x, y, 24, "url(#lit)") for x, y in BULBS[first::2])


def lever():
    """90 x 400, its axle in the middle."""
    return (box(38, 40, 14, 166, 7, "url(#brass)") + box(42, 60, 3, 130, 1, "#fff", 'opacity=".5"') +
            circle(45, 34, 30, "url(#ball)", f'stroke="{INK}" stroke-width="2.5"'))


def axle():
    return circle(45, 45, 24, "url(#brass)", f'stroke="{INK}" stroke-width="2.5"') + circle(45, 45, 10, "#4A1526")


def drum():
    """What a reel is made of: paper, darker where it turns away."""
    return box(0, 0, 150, 294, 0, "url(#paper)") + box(0, 0, 5, 294, 0, "#C9B58F") + box(145, 0, 5, 294, 0, "#C9B58F")


def glass():
    stops = ((0, .92), (.12, .62), (.3, .14), (.42, 0), (.58, 0), (.7, .14), (.88, .62), (1, .92))
    shade = "".join(f'<stop offset="{at}" stop-color="#1A0A14" stop-opacity="{alpha}"/>' for at, alpha in stops)
    return (f'<linearGradient id="turn" x2="0" y2="1">{shade}</linearGradient>' + box(0, 0, 150, 294, 0, "url(#turn)") +
            path("M16 0 H62 L26 294 H-20 Z", "#fff", 'opacity=".06"'))


def knob():
    return circle(30, 30, 20, "url(#ball)", f'stroke="{INK}" stroke-width="2.5"') + circle(30, 30, 28, "url(#lit)", 'opacity=".7"') + box(23, 23, 14, 14, 3, "#FFF7DC")


# ---------------------------------------------------------------- the prize

def coin():
    """A point, as its icon shows it."""
    return (circle(0, 0, 27, "url(#token)", 'stroke="#414A9E" stroke-width="4"') +
            circle(0, 0, 19, "none", 'stroke="#6B76D6" stroke-width="2.5"') + path(star(14, 6), "#F1EEE8"))


def chest(opened):
    """380 x 340, standing on the lower edge."""
    strap = lambda x, y, h: box(x, y, 30, h, 4, "url(#brass)", f'stroke="{INK}" stroke-width="3"')
    rivets = "".join(circle(x, y, 3.4, "#FFE9A8") for x in (75, 305) for y in (206, 300))
    body = (box(36, 184, 308, 140, 14, "url(#wood)", f'stroke="{INK}" stroke-width="5"') +
            line("M44 230 H336 M44 276 H336", "#3D1D0E", 3) + strap(60, 186, 136) + strap(290, 186, 136) + rivets)
    shadow = '<ellipse cx="190" cy="324" rx="178" ry="14" fill="#000" opacity=".45"/>'
    if opened:
        rng = random.Random(4)
        coins = "".join(f'<g transform="translate({x:.0f} {y:.0f}) rotate({rng.uniform(-16, 16):.0f}) scale(.8 .56)">{coin()}</g>'
                        for x, y in sorted(((190 + rng.uniform(-122, 122), 178 - rng.random() * 42) for _ in range(46)),
                                           key=lambda p: p[1] + abs(p[0] - 190) * .12))
        lid = (path("M30 150 C30 40 90 22 190 22 C290 22 350 40 350 150 Z", "#4A2513", f'stroke="{INK}" stroke-width="5"') +
               path("M52 150 C54 66 102 46 190 46 C278 46 326 66 328 150 Z", "#2A120A") +
               '<ellipse cx="190" cy="140" rx="150" ry="84" fill="url(#lit)" opacity=".95"/>')
        return shadow + lid + coins + body + box(166, 184, 48, 30, 8, "url(#brass)", f'stroke="{INK}" stroke-width="4"')
    lid = (path("M28 190 C28 108 80 84 190 84 C300 84 352 108 352 190 Z", "url(#wood)", f'stroke="{INK}" stroke-width="5"') +
           line("M50 140 C90 118 290 118 330 140", "#3D1D0E", 3) +
           path("M58 190 C58 128 64 110 76 102 L104 95 C92 110 90 140 90 190 Z M322 190 C322 128 316 110 304 102 L276 95 C288 110 290 140 290 190 Z",
                "url(#brass)", f'stroke="{INK}" stroke-width="3"') +
           line("M70 118 C110 102 240 98 290 108", "#E3A56C", 4, 'opacity=".5"'))
    lock = (box(158, 170, 64, 62, 12, "url(#brass)", f'stroke="{INK}" stroke-width="4"') +
            path(star(20, 9, 190, 201), INK))
    return shadow + body + lid + lock


def rays():
    """512 x 512, white: the screen gives it a colour."""
    wedges = ""
    for i in range(14):
        half = 7 if i % 2 else 4.4
        (x0, y0), (x1, y1) = (around(1, 256, -90 + i * 360 / 14 + s * half, 256, 256)[0] for s in (-1, 1))
        wedges += path(f"M256 256 L{x0:.1f} {y0:.1f} L{x1:.1f} {y1:.1f} Z", "url(#ray)")
    stops = "".join(f'<stop offset="{at}" stop-color="#fff" stop-opacity="{alpha}"/>' for at, alpha in ((0, .95), (.35, .6), (.75, .2), (1, 0)))
    return f'<radialGradient id="ray" gradientUnits="userSpaceOnUse" cx="256" cy="256" r="256">{stops}</radialGradient>{wedges}'


def sparks():
    """128 x 64: a coin and a star."""
    return (f'<g transform="translate(32 32)">{coin()}</g>' + path(star(28, 12, 96, 33), "#FFE9A8", 'stroke="#FFF9E6" stroke-width="3" stroke-linejoin="round"'))


def hall():
    """1280 x 1280: a fairground tent at night, dark where texts stand."""
    rng = random.Random(8)
    folds = "".join(path(f"M640 -420 L{640 + math.tan(math.radians(a)) * 1900:.0f} 1480 L{640 + math.tan(math.radians(a + 5)) * 1900:.0f} 1480 Z",
                         "#5A1F36" if k % 2 else "#2B2440", 'opacity=".5"') for k, a in enumerate(range(-65, 65, 5)))
    strings = ""
    for sag, y, seed in ((150, 40, 0), (210, 150, 3)):
        points = [(x, y + sag * (1 - ((x - 640) / 700) ** 2)) for x in range(-40, 1330, 76)]
        strings += line("M" + " L".join(f"{x} {py:.0f}" for x, py in points), "#0B0710", 3)
        strings += "".join(circle(x, py + 9, 34 if (k + seed) % 3 else 46, "url(#lit)", 'opacity=".5"') for k, (x, py) in enumerate(points))
    motes = "".join(circle(rng.random() * 1280, rng.random() * 900, round(1 + rng.random() * 2.4, 1), "#FFD98C", f'opacity="{rng.random() * .5:.2f}"') for _ in range(90))
    return ('<radialGradient id="room" gradientUnits="userSpaceOnUse" cx="640" cy="560" r="820"><stop stop-color="#5B3040" stop-opacity=".25"/>'
            f'<stop offset=".55" stop-color="{NIGHT}" stop-opacity=".55"/><stop offset="1" stop-color="#08080D" stop-opacity=".96"/></radialGradient>'
            '<linearGradient id="floor" x2="0" y2="1"><stop stop-color="#3A2230"/><stop offset="1" stop-color="#120D16"/></linearGradient>' +
            box(0, 0, 1280, 1280, 0, "#231B33") + folds + box(0, 1000, 1280, 280, 0, "url(#floor)") +
            '<ellipse cx="640" cy="1090" rx="560" ry="90" fill="#FFB65C" opacity=".09"/>' + motes + box(0, 0, 1280, 1280, 0, "url(#room)") + strings)


SYMBOLS = {f.__name__: f for f in (cherry, heart, lemon, rabbit, quorin, kun, chan, seven)}
# Name: drawing, width, height, pixels for a unit.
PICTURES = {
    **{name: (lambda draw=draw: f'<g transform="translate(56 56)">{draw()}</g>', 112, 112, 2) for name, draw in SYMBOLS.items()},
    "machine": (machine, 640, 620, 1.6), "lamps-1": (lambda: lamps(0), 640, 620, .8), "lamps-2": (lambda: lamps(1), 640, 620, .8),
    "lever": (lever, 90, 400, 1.6), "axle": (axle, 90, 90, 1.6), "drum": (drum, 150, 294, 1), "glass": (glass, 150, 294, 1), "knob": (knob, 60, 60, 2),
    "chest-closed": (lambda: chest(False), 380, 340, 1.6), "chest-opened": (lambda: chest(True), 380, 340, 1.6),
    "rays": (rays, 512, 512, 1), "sparks": (sparks, 128, 64, 1), "hall": (hall, 1280, 1280, 1),
}

for name in sys.argv[1:] or PICTURES:
    drawing, width, height, zoom = PICTURES[name]
    svg = (f'<svg xmlns="http://www.w3.org/2000/svg" width="{width}" height="{height}" viewBox="0 0 {width} {height}">'
           f"<defs>{DEFS}</defs>{drawing()}</svg>")
    picture = subprocess.run(["rsvg-convert", "--zoom", str(zoom)], input=svg.encode(), stdout=subprocess.PIPE, check=True).stdout
    subprocess.run(["cwebp", "-quiet", "-q", "90", "-m", "6", "-alpha_q", "95", "-o", HERE / f"{name}.webp", "--", "-"], input=picture,
                   check=True)
