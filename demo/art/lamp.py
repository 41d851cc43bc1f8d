#!/usr/bin/env python3
"""Makes the storm lamp, which hangs on whatever it is given and swings a little: ./lamp.py

It hangs by the point (0, 0) of its drawing. The slots "flame" and "glow" are empty when it is out.
"""
from armature import Armature, save, turns
from draw import AMBER, LAMP, circle, line, path, rect
from parts import Page

IRON, TIN = "#231f33", "#a8433b"


def make_page():
    page = Page(620, 1.5, LAMP)
    page.add("glow", circle(0, 118, 178, "url(#lamp)"), -180, -62, 360, 360)
    page.add("lamp", line("M-34,70 C-44,10 -20,2 0,2 C20,2 44,10 34,70", IRON, 6) + path("M-26,62 Q-20,40 0,38 Q20,40 26,62 Z", TIN) + rect(-32, 60, 64, 12, IRON, 'rx="4"') +
             path("M-28,74 C-44,108 -40,140 -28,160 L28,160 C40,140 44,108 28,74 Z", "#ffe6ab", 'opacity=".34"') +
             path("M-20,82 C-30,108 -28,132 -20,150", "none", 'stroke="#ffffff" stroke-width="5" stroke-linecap="round" opacity=".55"') +
             line("M-33,76 L-40,158 M33,76 L40,158", IRON, 5) + path("M-44,158 L44,158 L50,192 L-50,192 Z", TIN) + rect(-50, 186, 100, 12, IRON, 'rx="5"'), -56, -4, 112, 206)
    page.add("flame", path("M0,96 C12,118 16,132 10,146 Q0,158 -10,146 C-16,132 -10,118 0,96 Z", AMBER) + path("M0,118 C6,130 8,138 5,146 Q0,152 -5,146 C-8,138 -5,130 0,118 Z", "#fff6d8"),
             -20, 92, 40, 66)
    return page


def make_lamp(page):
    lamp = Armature("storm-lamp", page)
    lamp.bone("ring")
    lamp.bone("lamp", "ring")
    lamp.bone("flame", "lamp", (0, 152))
    lamp.slot("glow", "lamp", lamp.picture("glow", "lamp"), blendMode="add")
    lamp.slot("flame", "flame", lamp.picture("flame", "flame"))
    lamp.slot("lamp", "lamp", lamp.picture("lamp", "lamp"))
    flicker = [{"duration": d, "x": 1, "y": y, "curve": [.42, 0, .58, 1]} for d, y in ((7, 1), (5, 1.12), (9, .92), (6, 1.08), (8, .96), (7, 1.14), (8, .95), (10, 1.06))]
    lamp.animations = [{"name": "idle", "duration": 120, "playTimes": 0, "bone": [
        {"name": "lamp", "rotateFrame": turns((30, 0), (30, 4), (30, 0), (30, -4), (0, 0))},
        {"name": "flame", "scaleFrame": [*flicker, *flicker, {"duration": 0, "x": 1, "y": 1}]},
    ]}]
    return lamp


if __name__ == "__main__":
    parts = make_page()
    save("storm-lamp", parts, make_lamp(parts))
