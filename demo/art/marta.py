#!/usr/bin/env python3
"""Makes Marta, the keeper, as a character that moves: ./marta.py

Her drawing is 600 wide and 1300 high; the point (300, 1190) in it is where she stands. Animations: idle, which goes on
for ever, and nod. Her face is what the slots "eyes" and "mouth" show. With "says-calm" and so on for a mouth she says
something and closes it again.
"""
from armature import Armature, moved, moves, save, shows, turns
from draw import circle, eyes, line, linear, mouth, path, rect
from parts import Page

X = 300  # the middle of her
LIPS = X - 2, 312
MOODS = "calm", "glad", "worried"


def make_page():
    page = Page(1400, 1.4, linear("coat", (0, "#33477c"), (1, "#151d47")))
    side = f"C{X - 150},430 {X - 190},640 {X - 236},1100 L{X - 256},1300"
    page.add("coat", path(f"M{X - 96},392 {side} L{X + 256},1300 L{X + 236},1100 C{X + 190},640 {X + 150},430 {X + 96},392 Z", "url(#coat)") +
             path(f"M{X + 30},400 C{X + 40},640 {X + 40},900 {X + 40},1300 L{X + 256},1300 L{X + 236},1100 C{X + 190},640 {X + 150},430 {X + 96},392 Z",
                  "#0a0f2a", 'opacity=".35"') +
             "".join(circle(X + 2, 560 + i * 118, 11, "#e3ad63") for i in range(3)) +
             line(f"M{X - 96},392 {side}", "#ffc27a", 7, 'opacity=".75"'), 36, 384, 528, 916)
    page.add("hair", path(f"M{X - 92},250 C{X - 118},120 {X - 50},84 {X},84 C{X + 50},84 {X + 118},120 {X + 92},250 C{X + 110},330 {X + 70},392 {X},400 "
                          f"C{X - 70},392 {X - 110},330 {X - 92},250 Z", "#cfcad1"), 196, 80, 208, 324)
    page.add("neck", path(f"M{X - 40},330 L{X + 40},330 L{X + 44},420 L{X - 44},420 Z", "#c08a6f"), 252, 326, 96, 98)
    face = (f'<ellipse cx="{X}" cy="256" rx="72" ry="88" fill="#dba888"/>' +
             path(f"M{X + 14},172 C{X + 60},180 {X + 76},240 {X + 70},290 C{X + 60},326 {X + 34},342 {X + 14},343 C{X + 44},300 {X + 40},220 {X + 14},172 Z",
                  "#8c5a58", 'opacity=".3"') +
             path(f"M{X - 84},244 C{X - 84},150 {X - 40},118 {X + 6},120 C{X + 60},122 {X + 84},170 {X + 82},240 C{X + 60},196 {X + 24},176 {X - 10},176 "
                  f"C{X - 44},180 {X - 70},204 {X - 84},244 Z", "#f1ece8") +
             line(f"M{X - 52},176 C{X - 30},146 {X + 10},136 {X + 44},152 M{X - 66},206 C{X - 58},184 {X - 48},170 {X - 36},160 "
                  f"M{X + 20},130 C{X + 48},140 {X + 66},164 {X + 72},196", "#cfcad1", 4) +
             line(f"M{X - 4},270 q-8,16 2,20", "#a8705e", 4) + line(f"M{X - 52},284 q8,8 16,6 M{X + 34},290 q9,2 15,-6", "#b57a66", 3))
    page.add("face", face, 212, 116, 176, 232)
    page.add("lids", face + eyes(X - 2, 260, 30, "#33263b", "asleep"), 246, 243, 104, 30)
    for mood in MOODS:
        page.add(f"eyes-{mood}", eyes(X - 2, 260, 30, "#33263b", mood), 248, 218, 100, 58)
    lips = "#7b3f45"
    for mood in MOODS:
        page.add(f"mouth-{mood}", mouth(X - 2, 312, lips, mood), 274, 298, 48, 34)
    page.add("mouth-open", f'<ellipse cx="{X - 2}" cy="314" rx="12" ry="9" fill="{lips}"/>', 274, 298, 48, 34)
    page.add("mouth-small", f'<ellipse cx="{X - 2}" cy="313" rx="8" ry="5" fill="{lips}"/>', 274, 298, 48, 34)
    page.add("plait", line(f"M{X + 78},300 C{X + 112},380 {X + 70},430 {X + 92},500 C{X + 104},540 {X + 84},570 {X + 90},600", "#eee9e6", 34) +
             "".join(line(f"M{X + 74 + (i % 2) * 10},{372 + i * 36} l26,16", "#c3bcc4", 5) for i in range(6)) +
             rect(X + 74, 596, 34, 14, "#a8433b", 'rx="5"'), 356, 278, 64, 344)
    page.add("scarf", path(f"M{X - 108},404 C{X - 60},372 {X + 60},372 {X + 108},404 C{X + 76},470 {X + 20},486 {X - 8},484 C{X - 50},480 {X - 92},450 {X - 108},404 Z",
                           "#a8433b") +
             path(f"M{X - 8},484 C{X + 20},486 {X + 76},470 {X + 108},404 L{X + 84},392 C{X + 60},440 {X + 20},456 {X - 8},456 Z", "#6d2a37"), 188, 374, 224, 116)
    page.add("sleeve", path(f"M{X - 128},520 C{X - 168},620 {X - 178},720 {X - 150},778 C{X - 130},800 {X - 100},772 {X - 52},716 L{X - 78},668 "
                            f"C{X - 100},690 {X - 112},698 {X - 114},690 C{X - 116},640 {X - 106},590 {X - 92},540 Z", "#1d2a55") +
             line(f"M{X - 92},540 C{X - 106},590 {X - 116},640 {X - 114},690", "#3d548c", 4), 126, 514, 130, 280)
    page.add("hand", circle(X - 54, 690, 26, "#dba888"), 216, 660, 60, 60)
    page.add("keys", line(f"M{X - 50},712 a22,22 0 1 0 1,0", "#e3ad63", 5) +
             "".join(line(f"M{X - 50 + d},{754} l{d},44", "#e3ad63", 7) for d in (-12, 0, 12)), 216, 704, 68, 106)
    return page


def coat(x, y):
    """The shoulders breathe, the hem sways."""
    down = (y - 384) / 916
    chest, hem = max(1 - down * 2.6, 0), max(down - .4, 0) / .6
    return {"chest": chest, "hem": hem, "body": 1 - chest - hem}


def plait(x, y):
    end = min(max((y - 330) / 250, 0), 1)
    return {"plait": 1 - end, "plait-end": end}


def sleeve(x, y):
    """From the shoulder down to the wrist."""
    wrist = min(max((y - 540) / 130, 0), 1) * min(max((x - 140) / 80, 0), 1)
    return {"chest": 1 - wrist, "hand": wrist}


def make_marta(page):
    marta = Armature("marta", page, (X, 1190))
    for name, parent, at in (("root", None, None), ("body", "root", (X, 1190)), ("hem", "body", (X, 800)), ("chest", "body", (X, 620)),
                             ("head", "chest", (X, 380)), ("plait", "head", (X + 78, 310)), ("plait-end", "plait", (X + 88, 470)),
                             ("hand", "chest", (X - 78, 690)), ("keys", "hand", (X - 50, 712))):
        marta.bone(name, parent, at)

    def slot(name, bone, *parts, **more):
        marta.slot(name, bone, *(marta.picture(part, bone) for part in parts or (name,)), **more)

    slot("hair", "head")
    marta.slot("coat", "body", marta.mesh("coat", "body", 6, 10, coat))
    slot("neck", "chest")
    slot("face", "head")
    marta.slot("plait", "plait", marta.mesh("plait", "plait", 2, 10, plait))
    slot("eyes", "head", *(f"eyes-{mood}" for mood in MOODS))
    slot("lids", "head", displayIndex=-1)
    marta.slot("mouth", "head", *(marta.picture(f"mouth-{mood}", "head") for mood in MOODS),
               *({"name": f"says-{mood}", "type": "armature"} | moved(*marta.seen_from("head", *LIPS)) for mood in MOODS))
    slot("scarf", "chest")
    marta.slot("sleeve", "chest", marta.mesh("sleeve", "chest", 4, 8, sleeve))
    slot("keys", "keys")
    slot("hand", "hand")

    breath = [
        {"name": "chest", "translateFrame": moves((60, 0, 0), (60, 0, -4), (0, 0, 0)), "scaleFrame": moves((60, 1, 1), (60, 1.015, 1), (0, 1, 1))},
        {"name": "hem", "rotateFrame": turns((56, -.5), (64, .5), (0, -.5))},
        {"name": "plait", "rotateFrame": turns((50, -1), (70, 2), (0, -1))},
        {"name": "plait-end", "rotateFrame": turns((30, 1), (60, -4), (30, 3), (0, 1))},
        {"name": "hand", "translateFrame": moves((60, 0, 0), (60, 1, -3), (0, 0, 0))},
        {"name": "keys", "rotateFrame": turns((30, -5), (30, 5), (30, -4), (30, 4), (0, -5))},
    ]
    blink = {"name": "lids", "displayFrame": shows((74, -1), (4, 0), (42, -1))}
    marta.animations = [
        {"name": "idle", "duration": 120, "playTimes": 0, "slot": [blink],
         "bone": breath + [{"name": "head", "rotateFrame": turns((55, -1.2), (65, 1.2), (0, -1.2))}]},
        {"name": "nod", "duration": 24, "playTimes": 1, "bone": [{"name": "head", "rotateFrame": turns((7, 0), (6, 3), (6, -1), (5, 2), (0, 0)),
                                                                  "translateFrame": moves((7, 0, 0), (6, 0, 9), (6, 0, 0), (5, 0, 6), (0, 0, 0))}]},
    ]
    return marta


def make_talk(page, mood):
    talk = Armature(f"says-{mood}", page, LIPS)
    talk.bone("root")
    talk.slot("mouth", "root", *(talk.picture(f"mouth-{shape}", "root") for shape in (mood, "open", "small")))
    syllables = [(4, 1), (3, 2), (5, 1), (4, 0), (3, 2), (4, 1), (3, 2), (4, 0), (5, 1), (3, 2), (4, 1), (4, 2), (1, 0)]
    talk.animations = [{"name": "talk", "duration": 47, "slot": [{"name": "mouth", "displayFrame": shows(*syllables)}]}]
    return talk


if __name__ == "__main__":
    parts = make_page()
    save("marta", parts, make_marta(parts), *(make_talk(parts, mood) for mood in MOODS))
