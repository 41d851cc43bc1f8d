#!/usr/bin/env python3
"""Makes the gull of the sample story, who breathes, blinks and calls, and a cap for gulls in service: ./gull.py"""
import math

from armature import Armature, eased, grid, moved, moves, save, shows, turns
from draw import AMBER, EMBER, circle, line, path
from parts import Page

FEET = (170, 366)
HEAD = (224, 168)


def gull_page():
    page = Page(960, 1.5)
    page.add("leg", line("M146,290 l-5,70 l-16,6 m16,-6 l18,6", AMBER, 8), 118, 284, 60, 90)
    page.add("body", path("M22,214 C66,150 146,128 206,146 C190,110 200,78 236,72 C276,68 302,98 294,136 C290,170 270,190 262,222 "
                          "C250,284 196,312 138,300 C92,290 50,256 22,214 Z", "#f6f1ea") +
             path("M262,222 C250,284 196,312 138,300 C118,296 98,286 80,272 C140,288 214,270 262,222 Z", "#b9b4c4", 'opacity=".8"'), 12, 60, 296, 252)
    page.add("wing", path("M14,210 C78,166 158,176 204,216 C166,262 92,264 14,210 Z", "#8d9bb5") +
             path("M14,210 C32,198 52,190 72,187 L96,243 C66,238 38,226 14,210 Z", "#2b3350") +
             line("M96,214 Q140,226 180,216 M108,234 Q138,242 166,234", "#6f7d9a", 5), 4, 164, 210, 100)
    page.add("beak", path("M288,102 C314,100 338,110 348,128 C346,136 340,136 336,130 C320,126 302,122 288,118 Z", AMBER), 280, 94, 76, 46)
    page.add("jaw", path("M288,114 C304,118 320,122 336,130 C320,137 302,133 288,126 Z", "#e09a45") + circle(326, 129, 4.5, EMBER), 280, 108, 64, 34)
    page.add("brow", line("M240,84 L274,93", "#2b3350", 6), 234, 76, 46, 24)
    page.add("eye-open", circle(257, 106, 14, "#fff6e2") + circle(263, 107, 7.5, "#1c1422") + circle(266, 104, 2.5, "#fff6e2"), 240, 88, 36, 36)
    page.add("eye-shut", circle(257, 106, 14, "#d9d3d2") + line("M244,108 Q257,115 270,108", "#1c1422", 5), 240, 88, 36, 36)
    return page


def bend(x, y):
    """The neck lies between body and head."""
    share = min(max(((x - 215) * .5 - (y - 178) * .87) / 66, 0), 1)
    share *= share * (3 - 2 * share)
    return {"body": 1 - share, "head": share}


def ruffled(wing, strength, turn):
    """The feathers lift more the farther they are from the shoulder."""
    offsets = []
    for x, _ in grid(wing, 8, 3):
        far = max(196 - x, 0) / 190
        offsets += [0, round(-strength * far * far * (1 + .5 * math.sin(x / 22 + turn)), 2)]
    return {"vertices": offsets}


def make_gull(page):
    gull = Armature("gull", page, FEET)
    gull.bone("root")
    gull.bone("body", "root", (160, 290))
    gull.bone("head", "body", HEAD)
    gull.bone("jaw", "head", (290, 117))
    gull.bone("wing", "body", (196, 214))
    gull.slot("leg far", "root", gull.picture("leg", "root", x=52))
    gull.slot("leg near", "root", gull.picture("leg", "root"))
    gull.slot("body", "body", gull.mesh("body", "body", 10, 9, bend))
    gull.slot("jaw", "jaw", gull.picture("jaw", "jaw"))
    gull.slot("beak", "head", gull.picture("beak", "head"))
    gull.slot("eye", "head", {"name": "eye", "type": "armature"} | moved(*gull.seen_from("head", 258, 106)))
    gull.slot("brow", "head", gull.picture("brow", "head"))
    gull.slot("cap", "head")
    gull.slot("wing", "wing", gull.mesh("wing", "wing", 8, 3))

    wing = page.parts["wing"]
    gull.animations = [{
        "name": "idle", "duration": 120, "playTimes": 0,
        "bone": [
            {"name": "body", "scaleFrame": moves((50, 1, 1), (70, 1.012, 1.035), (0, 1, 1))},
            {"name": "head", "rotateFrame": turns((24, 0), (30, -4), (40, 2), (26, -1), (0, 0)), "translateFrame": moves((50, 0, 0), (70, 0, -5), (0, 0, 0))},
            {"name": "wing", "rotateFrame": turns((50, 0), (70, 2), (0, 0))},
        ],
        "ffd": [{"slot": "wing", "name": "wing", "frame": eased((40, ruffled(wing, 2, 0)), (40, ruffled(wing, 7, 2)), (40, ruffled(wing, 4, 4)),
                                                                (0, ruffled(wing, 2, 0)))}],
    }, {
        "name": "call", "duration": 45, "playTimes": 1,
        "bone": [
            {"name": "head", "rotateFrame": turns((10, 0), (25, -28), (10, -24), (0, 0)), "translateFrame": moves((10, 0, 0), (25, -4, -14), (10, -4, -12), (0, 0, 0))},
            {"name": "jaw", "rotateFrame": turns((8, 0), (6, 26), (5, 8), (6, 28), (5, 10), (8, 26), (7, 0), (0, 0))},
            {"name": "wing", "rotateFrame": turns((10, 0), (12, 16), (13, 6), (10, 14), (0, 0))},
        ],
    }]
    return gull


def make_eye(page):
    """Blinks at its own pace, whatever the gull does."""
    eye = Armature("eye", page, (258, 106))
    eye.bone("root")
    eye.slot("eye", "root", eye.picture("eye-open", "root"), eye.picture("eye-shut", "root"))
    eye.animations = [{"name": "blink", "duration": 126, "playTimes": 0, "slot": [{"name": "eye", "displayFrame": shows((74, 0), (5, 1), (42, 0), (5, 1))}]}]
    return eye


def make_cap():
    page = Page(200, 1.5)
    page.add("cap", path("M206,66 C202,34 226,24 254,26 C284,28 300,42 300,66 Z", "#22335c") + path("M204,62 L302,62 L304,76 L206,76 Z", "#152244") +
             path("M268,72 C290,70 308,74 314,80 C296,82 280,80 268,78 Z", "#0d1533") + circle(256, 50, 8, "#ffe0a0"), 196, 20, 122, 62)
    cap = Armature("cap", page, HEAD)
    cap.bone("head")
    cap.slot("cap", "head", cap.picture("cap", "head", x=-2, y=9))
    return page, cap


if __name__ == "__main__":
    gull_parts = gull_page()
    save("gull", gull_parts, make_gull(gull_parts), make_eye(gull_parts))
    save("cap", *make_cap())
