#!/usr/bin/env python3
"""Makes the great bell, which hangs in the belfry with its rope: ./bell.py

It hangs by the point (0, 0) of its drawing, and the rope ends on the floor. Animations: idle, which goes on for ever; ring,
in time with the game of nine beats and as long as it; and settle, which goes on from there until the bell hangs still.
"""
from armature import Armature, save, turns
from draw import circle, line, linear, path
from parts import Page

ROPE_TOP, FLOOR = 500, 806
# Of the game, in seconds: when its first beat is due, and from one to the next.
FIRST_BEAT, BEAT, BEATS = 2.535, 1.279, 9
SWING = 12  # degrees


def make_page():
    page = Page(760, 1.4, linear("bronze", (0, "#7d4a2c"), (.3, "#f0bd75"), (.55, "#b87840"), (1, "#5b3526"), across=True))
    page.add("bell", line("M0,10 L0,92", "#1b1530", 26) + circle(0, 0, 24, "#1b1530") + circle(0, 0, 9, "#7d6a72") +
             path("M-190,434 C-150,394 -140,294 -128,204 C-116,114 -60,80 0,78 C60,80 116,114 128,204 C140,294 150,394 190,434 Z", "url(#bronze)") +
             path("M-196,430 L196,430 L184,466 L-184,466 Z", "#8a5430") +
             line("M-138,314 Q0,342 138,314 M-146,350 Q0,378 146,350", "#6f4028", 6), -200, -28, 400, 498)
    page.add("clapper", line("M0,420 L0,490", "#4a2b20", 14) + circle(0, 498, 34, "#5d3827") + circle(-10, 488, 9, "#8a5a3f"), -38, 400, 76, 136)
    page.add("rope", line(f"M12,{ROPE_TOP} C26,{ROPE_TOP + 110} -14,{FLOOR - 110} 6,{FLOOR}", "#c9a877", 11), -12, ROPE_TOP - 8, 40, FLOOR - ROPE_TOP + 8)
    return page


def swings(size):
    """Out to one side with each beat of the game, and once more, since it ends a little after the last one."""
    frames = lambda seconds: round(seconds * 30)
    at = [frames(FIRST_BEAT - 2 * BEAT + k * BEAT) for k in range(BEATS + 3)]  # the first one lies at its very start
    out = [0, -size / 2] + [size * (-1) ** k for k in range(BEATS + 1)]
    return [*((b - a, angle) for a, b, angle in zip([0, *at[1:]], at[1:], out)), (0, out[-1])]


def make_bell(page):
    bell = Armature("great-bell", page)
    bell.bone("beam")
    bell.bone("bell", "beam")
    bell.bone("clapper", "bell", (0, 110))
    bell.slot("rope", "beam", bell.mesh("rope", "beam", 1, 12, lambda x, y: {"clapper": (FLOOR - y) / (FLOOR - ROPE_TOP + 8), "beam": 1 - (FLOOR - y) / (FLOOR - ROPE_TOP + 8)}))
    bell.slot("clapper", "clapper", bell.picture("clapper", "clapper"))
    bell.slot("bell", "bell", bell.picture("bell", "bell"))
    ring = swings(SWING)
    # The game ends when it is nearly out on that side. Only what never ends moves by itself: it rests longer than anybody reads.
    fading = [(8, -9), (38, -10.5), (38, 7), (38, -4.5), (38, 2.5), (38, -1), (20000, 0), (0, 0)]
    bell.animations = [
        {"name": "idle", "duration": 150, "playTimes": 0, "bone": [{"name": "clapper", "rotateFrame": turns((75, -.8), (75, .8), (0, -.8))}]},
        {"name": "ring", "duration": sum(d for d, _ in ring), "playTimes": 0, "bone": [{"name": "bell", "rotateFrame": turns(*ring)},
                                                                       {"name": "clapper", "rotateFrame": turns(*((d, a * .5) for d, a in ring))}]},
        {"name": "settle", "duration": sum(d for d, _ in fading), "playTimes": 0, "bone": [
            {"name": "bell", "rotateFrame": turns(*fading)}, {"name": "clapper", "rotateFrame": turns(*((d, a * .5) for d, a in fading))}]},
    ]
    return bell


if __name__ == "__main__":
    parts = make_page()
    save("great-bell", parts, make_bell(parts))
