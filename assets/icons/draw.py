#!/usr/bin/env python3
"""Draws the icons of the program's screens: ./draw.py [NAME...]

Each entry is the inside of an SVG drawing of 24 x 24 units; rsvg-convert and convert turn it into NAME.png beside this
file. Plain icons are white, and layouts give them a colour. Those of RICH have colours of their own.
"""
import math
import subprocess
import sys
from pathlib import Path

HERE = Path(__file__).parent
PIXELS = 96


def around(count, radius, turn=-90, cx=12, cy=12):
    angles = (math.radians(turn + 360 * i / count) for i in range(count))
    return [(cx + radius * math.cos(a), cy + radius * math.sin(a)) for a in angles]


def star(outer, inner, cx=12, cy=12):
    tips, dents = around(5, outer, cx=cx, cy=cy), around(5, inner, turn=-54, cx=cx, cy=cy)
    return "M" + " L".join(f"{x:.2f} {y:.2f}" for pair in zip(tips, dents) for x, y in pair) + " Z"


def gem(x, y, size):
    """A cut ruby whose middle is at (x, y)."""
    def face(points, color):
        path = " ".join(f"{x + px * size:.2f},{y + py * size:.2f}" for px, py in points)
        return f'<polygon points="{path}" fill="{color}" stroke="{color}" stroke-width=".12" stroke-linejoin="round"/>'
    left, right, bottom = (-.5, -.12), (.5, -.12), (0, .48)
    a, b, c, d = (-.28, -.42), (.28, -.42), (-.2, -.12), (.2, -.12)
    return "".join([face([left, a, c], "#F2728B"), face([a, b, d, c], "#FFB3C0"), face([b, right, d], "#E4526F"),
                    face([left, c, bottom], "#DB4463"), face([c, d, bottom], "#F0637F"),
                    face([d, right, bottom], "#B92C4B")])


def slip(x, y, turn, size=1.0):
    """A ticket whose middle is at (x, y)."""
    return (f'<g transform="translate({x} {y}) rotate({turn}) scale({size})">'
            '<path d="M-9 -5 H9 V-2 A2 2 0 0 0 9 2 V5 H-9 V2 A2 2 0 0 0 -9 -2 Z" fill="#EDBB78" stroke="#A9743A" '
            'stroke-width=".7" stroke-linejoin="round"/>'
            '<path d="M4.4 -3.6 V3.8" stroke="#A9743A" stroke-width=".9" stroke-dasharray="1.3 1.1"/>'
            f'<path d="{star(2.7, 1.2, cx=-1.6, cy=0)}" fill="#8A5A26"/></g>')


def gems(size, *middles):
    return "".join(gem(x, y, size) for x, y in middles)


def chest():
    """An open chest, full of rubies."""
    wood, dark, brass = "#A9743A", "#6E431C", "#EDBB78"
    lid = (f'<path d="M2.6 11.4 C2.6 5.2 5.6 2.6 9 2.6 H15 C18.4 2.6 21.4 5.2 21.4 11.4 Z" fill="{wood}"/>'
           f'<path d="M4.4 11.4 C4.4 6.6 6.8 4.4 9.4 4.4 H14.6 C17.2 4.4 19.6 6.6 19.6 11.4 Z" fill="{dark}"/>')
    rubies = gems(7.4, (12, 5.6), (8.4, 7.8), (15.6, 7.8), (12, 8.6), (5.8, 10.8), (18.2, 10.8), (9.6, 11.2), (14.4, 11.2))
    body = (f'<path d="M2.2 12.4 H21.8 L20.8 20.2 A1.6 1.6 0 0 1 19.2 21.6 H4.8 A1.6 1.6 0 0 1 3.2 20.2 Z" fill="{wood}"/>'
            f'<path d="M2.8 16.8 H21.2" stroke="{dark}" stroke-width=".7"/>'
            f'<path d="M5.4 12.4 H8 V21.6 H5.7 Z M18.6 12.4 H16 V21.6 H18.3 Z" fill="{brass}"/>'
            f'<path d="M1.8 12.2 H22.2" stroke="{brass}" stroke-width="1.3" stroke-linecap="round"/>'
            f'<rect x="10.2" y="11.4" width="3.6" height="4.4" rx=".9" fill="{brass}"/><circle cx="12" cy="13.6" r=".8" fill="{dark}"/>')
    return lid + rubies + body


PLAIN = {
    "back": '<path d="M14.5 5 L7.5 12 L14.5 19"/>',
    "forward": '<path d="M9.5 5 L16.5 12 L9.5 19"/>',
    "close": '<path d="M6 6 L18 18 M18 6 L6 18"/>',
    "menu": '<path d="M4.5 7 H19.5 M4.5 12 H19.5 M4.5 17 H13.5"/>',
    "more": '<path d="M12 6 V18 M6 12 H18"/>',
    "hide": '<path d="M3.2 12 C5.6 7.8 8.6 5.9 12 5.9 C15.4 5.9 18.4 7.8 20.8 12 C18.4 16.2 15.4 18.1 12 18.1 C8.6 18.1 5.6 16.2 3.2 12 Z"/>'
            '<circle cx="12" cy="12" r="2.7"/><path d="M5 19.5 L19 4.5"/>',
    "next": '<path d="M6 8.8 H18 L12 16 Z" fill="#fff"/>',
    "check": '<path d="M5 12.5 L10 17.5 L19 7"/>',
    "copy": '<rect x="8.5" y="8.5" width="11" height="11" rx="2.4"/><path d="M5.6 15.3 A1.9 1.9 0 0 1 4.5 13.6 V6.4 '
            'A1.9 1.9 0 0 1 6.4 4.5 H13.6 A1.9 1.9 0 0 1 15.3 5.6"/>',
    "restart": '<path d="M5 12 A7 7 0 1 0 7.6 6.6"/><path d="M8.6 2.8 L7.2 6.9 L11.4 8"/>',
    "seasons": '<path d="M12 6.5 C9.5 4.8 6.5 4.6 3.5 5.2 V18 C6.5 17.4 9.5 17.7 12 19.3 C14.5 17.7 17.5 17.4 20.5 18 '
               'V5.2 C17.5 4.6 14.5 4.8 12 6.5 Z M12 6.5 V19.3"/>',
    "shop": '<path d="M5.2 8.5 H18.8 L19.8 20 H4.2 Z"/><path d="M8.6 11 V7.6 A3.4 3.4 0 0 1 15.4 7.6 V11"/>',
    "profile": '<circle cx="12" cy="8.2" r="3.9"/><path d="M4.6 20 C5.4 15.9 8.3 14.6 12 14.6 C15.7 14.6 18.6 15.9 19.4 20"/>',
    "settings": '<path d="M4 7.5 H10 M15 7.5 H20 M4 16.5 H8.5 M13.5 16.5 H20"/><circle cx="12.5" cy="7.5" r="2.5"/>'
                '<circle cx="11" cy="16.5" r="2.5"/>',
    "minigame": '<rect x="2.8" y="4.5" width="13.6" height="15" rx="3"/><path d="M7 8.8 H12.2 L9 15.4"/>'
                '<path d="M16.4 14.6 H20.6 V7.6"/><circle cx="20.6" cy="6.2" r="1.7" fill="#fff" stroke="none"/>',
    "stories": '<rect x="4" y="4.5" width="4.4" height="15" rx="1"/><rect x="8.4" y="7" width="4.4" height="12.5" rx="1"/>'
               '<path d="M14.2 7.6 L18 6.5 L21 18.2 L17.2 19.3 Z"/>',
    "video": '<rect x="3" y="5.5" width="18" height="13" rx="3.2"/><path d="M10.3 9.2 L15 12 L10.3 14.8 Z" fill="#fff"/>',
    "sound": '<path d="M4.5 9.5 H8 L12.5 5.5 V18.5 L8 14.5 H4.5 Z"/><path d="M15.6 9 A4.4 4.4 0 0 1 15.6 15 M18 6.4 A8 8 0 0 1 18 17.6"/>',
    "silence": '<path d="M4.5 9.5 H8 L12.5 5.5 V18.5 L8 14.5 H4.5 Z"/><path d="M15.8 9.6 L20.6 14.4 M20.6 9.6 L15.8 14.4"/>',
    "star": f'<path d="{star(9.4, 4.4, cy=12.8)}"/>',
    "star-on": f'<path d="{star(9.4, 4.4, cy=12.8)}" fill="#fff"/>',
    "busy": '<path d="M12 3.5 A8.5 8.5 0 0 1 20.5 12" stroke-width="2.6"/>'
            '<circle cx="12" cy="12" r="8.5" stroke-width="2.6" stroke-opacity=".22"/>',
}

RICH = {
    "ruby": gem(12, 12.6, 21),
    "rubies-2": gem(8.2, 13.6, 13.5) + gem(16.4, 11.6, 13.5),
    "rubies-3": gem(12, 7.6, 11.5) + gem(6.6, 14.6, 11.5) + gem(17.4, 14.6, 11.5) + gem(12, 17.2, 11.5),
    "rubies-4": gems(8.4, (12, 5.2), (8.4, 9.4), (15.6, 9.4), (12, 10.6), (4.9, 14.6), (19.1, 14.6), (9.4, 14.8),
                     (14.6, 14.8), (7.4, 18.4), (16.6, 18.4), (12, 19)),
    "rubies-5": chest(),
    "ticket": slip(12, 12, -14, 1.1),
    "tickets-2": slip(12.4, 9.2, -20) + slip(11.6, 14.4, -6),
    "tickets-3": slip(12.4, 7.6, -22, .86) + slip(12, 12.2, -10, .86) + slip(11.6, 16.8, 2, .86),
    "points": '<circle cx="12" cy="12" r="9.6" fill="#7C8BE8" stroke="#4C58B0" stroke-width=".8"/>'
              f'<circle cx="12" cy="12" r="7.3" fill="#94A1F2"/><path d="{star(5.2, 2.3)}" fill="#F1EEE8"/>',
}

for name in sys.argv[1:] or [*PLAIN, *RICH]:
    drawing = RICH.get(name) or (f'<g fill="none" stroke="#fff" stroke-width="1.9" stroke-linecap="round" '
                                 f'stroke-linejoin="round">{PLAIN[name]}</g>')
    svg = f'<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">{drawing}</svg>'
    picture = subprocess.run(["rsvg-convert", f"-w{PIXELS}", f"-h{PIXELS}"], input=svg.encode(), stdout=subprocess.PIPE,
                             check=True).stdout
    # Clear pixels are as light as the drawing, or its edges would look dirty where the picture is made smaller.
    lighten = ["-fill", "white", "-colorize", "100"] if name in PLAIN else ["-background", "#A9743A" if "ticket" in name else
                                                                             "#DB4463" if "rub" in name else "#4C58B0",
                                                                             "-alpha", "background"]
    subprocess.run(["convert", "-", *lighten, "-strip", f"PNG32:{HERE / name}.png"], input=picture, check=True)
