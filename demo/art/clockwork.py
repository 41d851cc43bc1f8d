#!/usr/bin/env python3
"""Makes the clockwork below the great lens, with its crank: ./clockwork.py

The point (0, 0) of its drawing is the middle of the crank. Animations: idle, in which only the wheels turn; and turn, in
which the crank is pushed round at the pace that wins the game: twelve strokes in five seconds.
"""
import math

from armature import Armature, eased, save
from draw import circle, line, linear, path
from parts import Page

# Number of teeth, radius and center of each wheel. The crank is on the large one, which drives the small one, and that the
# middle one.
WHEELS = {"large": (18, 92, (0, 0)), "small": (10, 50, (-140, 50)), "middle": (14, 74, (-260, -5))}
STROKES, SECONDS = 12, 5


def wheel(teeth, radius):
    """The number of holes divides the turns of all wheels evenly, so that the animations repeat without a jump."""
    outline = " ".join(f"{'M' if k == 0 else 'L'}{(radius + (12 if k % 4 < 2 else 0)) * math.cos(k * math.pi / teeth / 2):.1f},"
                       f"{(radius + (12 if k % 4 < 2 else 0)) * math.sin(k * math.pi / teeth / 2):.1f}" for k in range(4 * teeth))
    holes = "".join(circle(f"{radius * .66 * math.cos(a):.1f}", f"{radius * .66 * math.sin(a):.1f}", f"{radius * .13:.1f}", "#3a2637")
                    for a in (k * 4 * math.pi / teeth for k in range(teeth // 2)))
    return path(outline + "Z", "#8d5a3c") + circle(0, 0, radius * .86, "#5b3836") + holes + circle(0, 0, radius * .34, "#8d5a3c") + circle(0, 0, radius * .2, "#e9b06c")


def make_page():
    page = Page(560, 2, linear("brass", (0, "#ffe0a0"), (.5, "#d49a50"), (1, "#8a5430")) + linear("grip", (0, "#c9645a"), (1, "#7a3a34")))
    for name, (teeth, radius, _) in WHEELS.items():
        page.add(name, wheel(teeth, radius), -radius - 14, -radius - 14, 2 * radius + 28, 2 * radius + 28)
    page.add("crank", line("M0,0 C30,-14 70,-14 118,0", "#3c2a2e", 32) + line("M0,0 C30,-14 70,-14 118,0", "url(#brass)", 22) + circle(0, 0, 30, "#3c2a2e") + circle(0, 0, 25, "url(#brass)") +
             circle(0, 0, 9, "#6f4028"), -34, -34, 172, 68)
    # The grip has its own bone, which turns back: its highlight stays on top.
    page.add("grip", circle(0, 0, 31, "#4a2028") + circle(0, 0, 27, "url(#grip)") + path("M-17,-8 Q-10,-21 8,-20 Q-6,-14 -17,-8 Z", "#ffffff", 'opacity=".45"') + circle(0, 0, 6, "#e9b06c"), -33, -33, 66, 66)
    return page


def rotation(steps, share):
    """Keys for a wheel that turns `share` times as fast as the large one. A step has its duration in frames, the angle of the
    large wheel at its start, and the curve to the next angle."""
    return eased(*((duration, {"rotate": round(angle * share, 3), "curve": curve}) for duration, angle, curve in steps))


def make_clockwork(page):
    clockwork = Armature("clockwork", page)
    clockwork.bone("frame")
    shares = {}
    for name, (teeth, _, center) in WHEELS.items():
        clockwork.bone(name, "frame", center)
        shares[name] = WHEELS["large"][0] / teeth * (-1 if name == "small" else 1)
    clockwork.bone("crank", "frame")
    clockwork.bone("grip", "crank", (118, 0))
    for name in ("small", "middle", "large", "crank", "grip"):
        # All but the crank are drawn around their bone.
        clockwork.slot(name, name, clockwork.picture(name, name) if name == "crank" else {"name": name})

    def animation(name, steps, turns_crank):
        turned = {bone: rotation(steps, share) for bone, share in shares.items()}
        if turns_crank:
            turned |= {"crank": rotation(steps, 1), "grip": rotation(steps, -1)}
        return {"name": name, "duration": sum(duration for duration, _, _ in steps), "playTimes": 0,
                "bone": [{"name": bone, "rotateFrame": frames} for bone, frames in turned.items()]}

    # Each wheel must turn less than 180 degrees from one key to the next: the player takes the shorter way.
    even, push, ease = [.33, .33, .67, .67], [.5, .1, .8, .7], [.2, .3, .5, .9]
    halves = [round(i * SECONDS * 30 / STROKES / 2) for i in range(2 * STROKES + 1)]
    strokes = [(end - begin, i * 90, push if i % 2 == 0 else ease) for i, (begin, end) in enumerate(zip(halves, halves[1:]))]
    clockwork.animations = [animation("idle", [*((150, i * 90, even) for i in range(4)), (0, 360, even)], False),
                            animation("turn", [*strokes, (0, STROKES * 180, even)], True)]
    return clockwork


if __name__ == "__main__":
    parts = make_page()
    save("clockwork", parts, make_clockwork(parts))
