#!/usr/bin/env python3
"""Makes Marta, the keeper, as a character that moves, and the girl that she was forty years ago: ./marta.py

Their drawing is 600 wide and 1300 high; the point (300, 1190) in it is where they stand. Animations: idle, which goes on
for ever, and nod. Their face is what the slots "eyes" and "mouth" show. With "says-calm" and so on for a mouth they say
something and close it again. Whatever hangs on the bone "grip" hangs in their hand.
"""
from armature import Armature, moved, moves, save, shows, turns
from draw import circle, eyes, line, linear, mouth, path, rect, says
from parts import Page

X = 300  # the middle of her
LIPS = X - 2, 312
MOODS = "calm", "glad", "worried"


LOOKS = {
    "marta": {"coat": ("#3a5089", "#151d47"), "shadow": "#0a0f2a", "edge": "#ffc27a", "seam": "#22315f", "hair": ("#cfcad1", "#f1ece8"), "plait": ("#eee9e6", "#c3bcc4"),
              "scarf": ("#a8433b", "#6d2a37"), "sleeve": ("#1d2a55", "#3d548c"), "brows": "#33263b"},
    "girl": {"coat": ("#b8635c", "#4a2338"), "shadow": "#2a1024", "edge": "#ffd9a0", "seam": "#7d3a42", "hair": ("#5f2a26", "#8f4a35"), "plait": ("#8f4a35", "#5f2a26"),
             "scarf": ("#f3e6cc", "#c9b795"), "sleeve": ("#8f474b", "#cf8a7c"), "brows": "#4a231f"},
}


def make_page(name):
    look, isOld = LOOKS[name], name == "marta"
    page = Page(1400, 1.4, linear("coat", (0, look["coat"][0]), (1, look["coat"][1])))
    side = f"C{X - 150},430 {X - 190},640 {X - 236},1100 L{X - 256},1300"
    pockets = "".join(path(f"M{x},812 l104,-8 l3,30 l-106,9 Z", look["seam"]) + line(f"M{x + 2},842 l104,-9", look["edge"], 2.5, 'opacity=".35"') for x in (X - 152, X + 56))
    folds = line(f"M{X - 128},640 C{X - 150},840 {X - 170},1060 {X - 176},1300 M{X + 120},700 C{X + 140},900 {X + 156},1100 {X + 160},1300 M{X - 60},940 C{X - 66},1080 {X - 72},1200 {X - 74},1300",
                 look["shadow"], 7, 'opacity=".28"')
    lapels = path(f"M{X - 64},420 L{X + 4},560 L{X + 66},420 L{X + 92},470 L{X + 20},640 L{X - 12},640 L{X - 90},470 Z", look["seam"], 'opacity=".85"')
    page.add("coat", path(f"M{X - 96},392 {side} L{X + 256},1300 L{X + 236},1100 C{X + 190},640 {X + 150},430 {X + 96},392 Z", "url(#coat)") +
             path(f"M{X + 30},400 C{X + 40},640 {X + 40},900 {X + 40},1300 L{X + 256},1300 L{X + 236},1100 C{X + 190},640 {X + 150},430 {X + 96},392 Z",
                  look["shadow"], 'opacity=".3"') + folds + lapels + pockets + line(f"M{X + 28},640 L{X + 34},1300", look["shadow"], 4, 'opacity=".5"') +
             "".join(circle(X + 2, 680 + i * 118, 11, "#e3ad63") + circle(X, 677 + i * 118, 4, "#fff0c8") for i in range(4)) +
             line(f"M{X - 96},392 {side}", look["edge"], 7, 'opacity=".75"'), 36, 384, 528, 916)
    back, front = look["hair"]
    page.add("hair", path(f"M{X - 92},250 C{X - 118},120 {X - 50},84 {X},84 C{X + 50},84 {X + 118},120 {X + 92},250 C{X + 110},330 {X + 70},392 {X},400 "
                          f"C{X - 70},392 {X - 110},330 {X - 92},250 Z", back), 196, 80, 208, 324)
    page.add("neck", path(f"M{X - 40},330 L{X + 40},330 L{X + 44},420 L{X - 44},420 Z", "#c08a6f"), 252, 326, 96, 98)
    skin, shade = "#dba888", "#a8705e"
    face = (f'<ellipse cx="{X}" cy="256" rx="74" ry="90" fill="{skin}"/>' +
            path(f"M{X + 28},174 C{X + 64},186 {X + 78},240 {X + 71},290 C{X + 62},322 {X + 44},338 {X + 28},342 C{X + 58},300 {X + 56},220 {X + 28},174 Z",
                 "#8c5a58", 'opacity=".26"') +
            f'<ellipse cx="{X - 46}" cy="292" rx="16" ry="10" fill="#d9776a" opacity=".32"/><ellipse cx="{X + 44}" cy="292" rx="16" ry="10" fill="#d9776a" opacity=".32"/>' +
            path(f"M{X - 86},248 C{X - 86},150 {X - 40},116 {X + 6},118 C{X + 60},120 {X + 86},170 {X + 84},244 C{X + 66},200 {X + 34},176 {X - 4},176 "
                 f"C{X - 42},180 {X - 70},206 {X - 86},248 Z", front) +
            line(f"M{X - 52},176 C{X - 30},146 {X + 10},136 {X + 44},152 M{X - 68},208 C{X - 60},184 {X - 48},168 {X - 34},158 "
                 f"M{X + 20},130 C{X + 48},140 {X + 66},164 {X + 74},198", back, 4) +
            path(f"M{X - 4},272 Q{X - 13},290 {X - 3},292 Q{X + 4},292 {X + 6},288", "none", f'stroke="{shade}" stroke-width="4" stroke-linecap="round"') +
            (line(f"M{X - 58},283 q6,7 14,6 M{X + 42},289 q8,1 14,-6 M{X - 30},302 q-6,8 -3,16 M{X + 27},302 q6,8 3,16", shade, 2.6, 'opacity=".55"') if isOld else
             "".join(circle(X + side * (36 + dx), 284 + dy, 2.2, shade, 'opacity=".8"') for side in (-1, 1) for dx, dy in ((-8, -3), (2, 3), (11, -4)))))
    page.add("face", face, 210, 112, 180, 238)
    page.add("lids", face + eyes(X - 2, 260, 30, look["brows"], "asleep"), 244, 240, 108, 34)
    for mood in MOODS:
        page.add(f"eyes-{mood}", eyes(X - 2, 260, 30, look["brows"], mood, "#4d7f93"), 240, 214, 116, 64)
    lips = "#7b3f45"
    for mood in MOODS:
        page.add(f"mouth-{mood}", mouth(X - 2, 312, lips, mood), 272, 298, 52, 36)
    for name in ("open", "small"):
        page.add(f"mouth-{name}", says(X - 2, 314, lips, name == "open"), 272, 298, 52, 36)
    page.add("plait", line(f"M{X + 78},300 C{X + 112},380 {X + 70},430 {X + 92},500 C{X + 104},540 {X + 84},570 {X + 90},600", look["plait"][0], 34) +
             "".join(line(f"M{X + 74 + (i % 2) * 10},{372 + i * 36} l26,16", look["plait"][1], 5) for i in range(6)) +
             rect(X + 74, 596, 34, 14, "#a8433b", 'rx="5"'), 356, 278, 64, 344)
    page.add("scarf", path(f"M{X - 108},404 C{X - 60},372 {X + 60},372 {X + 108},404 C{X + 76},470 {X + 20},486 {X - 8},484 C{X - 50},480 {X - 92},450 {X - 108},404 Z",
                           look["scarf"][0]) +
             path(f"M{X - 8},484 C{X + 20},486 {X + 76},470 {X + 108},404 L{X + 84},392 C{X + 60},440 {X + 20},456 {X - 8},456 Z", look["scarf"][1]), 188, 374, 224, 116)
    page.add("sleeve", path(f"M{X - 128},520 C{X - 168},620 {X - 178},720 {X - 150},778 C{X - 130},800 {X - 100},772 {X - 52},716 L{X - 78},668 "
                            f"C{X - 100},690 {X - 112},698 {X - 114},690 C{X - 116},640 {X - 106},590 {X - 92},540 Z", look["sleeve"][0]) +
             line(f"M{X - 92},540 C{X - 106},590 {X - 116},640 {X - 114},690", look["sleeve"][1], 4), 126, 514, 130, 280)
    page.add("hand", path(f"M{X - 82},672 C{X - 66},658 {X - 40},660 {X - 30},674 C{X - 24},684 {X - 26},696 {X - 30},702 L{X - 70},712 C{X - 82},702 {X - 88},684 {X - 82},672 Z", skin) +
             "".join(line(f"M{X - 66 + i * 12},{694 - i * 2} l1,{24 - abs(i - 1) * 3}", skin, 13) for i in range(4)) +
             "".join(line(f"M{X - 60 + i * 12},{695 - i * 2} l1,21", shade, 2.4, 'opacity=".7"') for i in range(3)) +
             line(f"M{X - 76},678 C{X - 66},690 {X - 56},690 {X - 46},684", shade, 2.4, 'opacity=".55"') +
             path(f"M{X - 92},664 L{X - 74},652 L{X - 58},712 L{X - 74},724 Z", look["sleeve"][1]), 204, 648, 82, 80)
    if isOld:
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


def make_marta(name, page):
    marta = Armature(name, page, (X, 1190))
    for name, parent, at in (("root", None, None), ("body", "root", (X, 1190)), ("hem", "body", (X, 800)), ("chest", "body", (X, 620)),
                             ("head", "chest", (X, 380)), ("plait", "head", (X + 78, 310)), ("plait-end", "plait", (X + 88, 470)),
                             ("hand", "chest", (X - 78, 690)), ("keys", "hand", (X - 50, 712)), ("grip", "hand", (X - 54, 700))):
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
    if "keys" in page.parts:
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
    for who in LOOKS:
        parts = make_page(who)
        save(who, parts, make_marta(who, parts), *(make_talk(parts, mood) for mood in MOODS))
