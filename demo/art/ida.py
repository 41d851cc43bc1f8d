#!/usr/bin/env python3
"""Makes Ida, the girl with the lantern, as a character that moves: ./ida.py

Writes ../characters/ida.json (bones and movements), ida.atlas and ida.png (her parts). Needs rsvg-convert and convert. Her drawing
is 560 wide and 1300 high; the point (280, 1110) in it is where she stands.

Animations: idle, blink, talk and wave; calm, glad and worried are faces. "offer" puts her free hand out from under the
cloak, "withdraw" takes it back. Skins: default and sea.
"""
import json
import math
from pathlib import Path

from draw import LAMP, circle, eyes, line, linear, mouth, path, radial, rect, says
from parts import Page

X = 270  # the middle of her
COATS = {
    "default": {"top": "#c9992f", "end": "#5a3a22", "hood": ("#e5b548", "#a3742a"), "lining": "#b98a2f",
                "sleeve": "#8d6526", "edge": "#ffd58a", "seam": "#6d4a22", "collar": "#7a5423"},
    "sea": {"top": "#3f7f8c", "end": "#16294d", "hood": ("#6fb3b0", "#2c6673"), "lining": "#28525e",
            "sleeve": "#285a6b", "edge": "#b9e6dc", "seam": "#1b3c52", "collar": "#1f4460"},
}


# ---------------------------------------------------------------- the parts

def coat_parts(page, skin, c):
    """What changes with the clothes."""
    def add(name, *rest, **more):
        page.add(name if skin == "default" else f"{skin}-{name}", *rest, **more)

    left, right = f"C{X - 130},520 {X - 150},760 {X - 190},1000 L{X - 236},1300", f"C{X + 130},520 {X + 150},760 {X + 186},1000 L{X + 232},1300"
    shape = f"M{X - 84},470 {left} L{X + 232},1300 L{X + 186},1000 C{X + 150},760 {X + 130},520 {X + 84},470 Z"
    folds = (path(f"M{X - 80},640 C{X - 96},800 {X - 112},1000 {X - 130},1300 L{X - 70},1300 C{X - 78},1060 {X - 80},840 {X - 80},640 Z", c["seam"], 'opacity=".22"') +
             path(f"M{X + 66},700 C{X + 88},900 {X + 100},1100 {X + 104},1300 L{X + 168},1300 C{X + 140},1080 {X + 104},860 {X + 66},700 Z", c["seam"], 'opacity=".25"'))
    toggles = "".join(line(f"M{X - 34},{y} q26,9 54,0", c["edge"], 5, 'opacity=".8"') + rect(X + 6, y - 7, 30, 13, c["collar"], 'rx="6"') for y in (604, 700, 796))
    pocket = path(f"M{X - 148},872 l92,-10 l6,96 q-50,16 -104,6 Z", c["seam"], 'opacity=".45"') + line(f"M{X - 148},872 l92,-10", c["edge"], 4, 'opacity=".5"')
    add("cloak", f'<clipPath id="{skin}-shape"><path d="{shape}"/></clipPath>' + path(shape, f"url(#{skin}-cloak)") +
        f'<g clip-path="url(#{skin}-shape)">' + folds + pocket + circle(428, 742, 250, "url(#warm)") + "</g>" +
        line(f"M{X - 6},540 C{X - 2},800 {X - 14},1000 {X - 10},1300", c["seam"], 5, 'opacity=".55"') + toggles +
        line(f"M{X + 84},470 {right}", c["edge"], 6, 'opacity=".6"'), 30, 464, 480, 836)
    hood = (f"M{X - 118},330 C{X - 130},190 {X - 60},130 {X + 6},116 C{X + 80},130 {X + 130},200 {X + 116},330 C{X + 112},430 {X + 70},500 {X},506 "
            f"C{X - 70},500 {X - 112},430 {X - 118},330 Z")
    add("lining", path(hood, c["lining"]), 146, 110, 246, 402)
    add("hood", path(f"{hood} M{X - 92},336 C{X - 86},410 {X - 50},450 {X},454 C{X + 50},450 {X + 86},410 {X + 90},336 "
                     f"C{X + 92},250 {X + 50},198 {X},196 C{X - 50},198 {X - 92},250 {X - 92},336 Z", f"url(#{skin}-hood)", 'fill-rule="evenodd"'),
        146, 110, 246, 402)
    add("collar", path(f"M{X - 60},478 L{X},520 L{X + 60},478 L{X + 40},560 L{X},536 L{X - 40},560 Z", c["collar"]), 206, 474, 128, 90)
    # The sleeves lie along the x axis, from joint to joint.
    add("upper-arm", line("M0,0 L120,0", c["sleeve"], 50), -28, -28, 176, 56, turned=True)
    add("forearm", path("M0,-25 L96,-20 Q104,0 96,20 L0,25 A25,25 0 0 1 0,-25 Z", c["sleeve"]) +
        line("M8,-18 L90,-14", c["top"], 5), -28, -28, 136, 56)


def body_parts(page):
    skin, shade = "#a46c4d", "#7d4a3a"
    freckles = "".join(circle(X + side * (38 + dx), 372 + dy, 2.2, shade, 'opacity=".7"') for side in (-1, 1) for dx, dy in ((-9, -3), (1, 3), (10, -4)))
    page.add("face", f'<ellipse cx="{X}" cy="336" rx="80" ry="92" fill="{skin}"/>' +
             path(f"M{X + 26},246 C{X + 70},262 {X + 84},320 {X + 76},372 C{X + 66},402 {X + 48},418 {X + 30},424 C{X + 62},380 {X + 60},300 {X + 26},246 Z",
                  "#4d2a38", 'opacity=".28"') +
             f'<ellipse cx="{X - 52}" cy="380" rx="17" ry="11" fill="#d0654f" opacity=".38"/><ellipse cx="{X + 48}" cy="380" rx="17" ry="11" fill="#d0654f" opacity=".38"/>' +
             freckles +
             path(f"M{X - 82},336 C{X - 94},240 {X - 40},212 {X + 4},214 C{X + 60},214 {X + 94},250 {X + 82},334 C{X + 76},300 {X + 62},276 {X + 34},262 "
                  f"C{X + 22},284 {X - 14},300 {X - 42},284 C{X - 58},296 {X - 74},312 {X - 82},336 Z", "#231a2b") +
             line(f"M{X - 50},262 C{X - 30},240 {X},234 {X + 26},240 M{X - 66},290 C{X - 60},274 {X - 54},264 {X - 44},256 M{X + 40},248 C{X + 58},258 {X + 68},274 {X + 74},296",
                  "#57405e", 4, 'opacity=".8"') +
             path(f"M{X - 4},358 Q{X - 12},374 {X - 3},375 Q{X + 4},375 {X + 5},371", "none", f'stroke="{shade}" stroke-width="4" stroke-linecap="round"'), 176, 206, 188, 226)
    for mood in ("calm", "glad", "worried", "asleep"):
        page.add(f"eyes-{mood}", eyes(X - 2, 346, 33, "#1c1422", mood), 206, 300, 124, 66)
    lips = "#5a2a32"
    for mood in ("calm", "glad", "worried"):
        page.add(f"mouth-{mood}", mouth(X - 2, 396, lips, mood), 242, 380, 52, 38)
    # While she talks these cover the mouth of her mood.
    for name in ("open", "small"):
        page.add(f"speech-{name}", f'<ellipse cx="{X - 2}" cy="398" rx="25" ry="17" fill="{skin}"/>' + says(X - 2, 398, lips, name == "open"), 242, 380, 52, 38)
    page.add("hand", circle(0, 0, 21, "#a46c4d"), -23, -23, 46, 46)
    # Palm up, from the wrist at (0, 0) to the right.
    page.add("open-hand", line("M14,-14 Q26,-30 42,-32", skin, 14) + path("M-14,-17 Q14,-24 34,-20 L36,20 Q12,24 -14,17 Z", skin) +
             "".join(line(f"M32,{y} L{length},{y * 1.25:.0f}", skin, 12) for y, length in ((-14, 64), (-5, 71), (5, 69), (14, 60))) +
             line("M34,-10 L58,-12 M36,0 L62,0 M34,10 L56,12 M4,-10 Q20,-4 18,12", shade, 2.4, 'opacity=".6"'), -18, -42, 98, 68)
    x = X
    page.add("lantern", line(f"M{x + 158},664 a24,24 0 0 1 0,40", "#d8c9a8", 4) +
             path(f"M{x + 130},716 L{x + 186},716 L{x + 194},800 L{x + 122},800 Z", "#ffe6ab") +
             line(f"M{x + 130},716 L{x + 122},800 M{x + 158},716 L{x + 158},800 M{x + 186},716 L{x + 194},800", "#3c2a2e", 5) +
             rect(x + 116, 796, 84, 17, "#3c2a2e", 'rx="4"') + path(f"M{x + 124},718 Q{x + 158},684 {x + 192},718 Z", "#3c2a2e"), 384, 658, 88, 157)
    page.add("glow", circle(428, 742, 131, "url(#lamp)"), 297, 611, 262, 262)


def make_page():
    # The lantern's light on what is near it.
    defs = LAMP + radial("warm", (0, "#fff0c0", .55), (.4, "#ffc478", .28), (1, "#ffb65c", 0))
    for skin, c in COATS.items():
        defs += linear(f"{skin}-cloak", (0, c["top"]), (1, c["end"])) + linear(f"{skin}-hood", (0, c["hood"][0]), (1, c["hood"][1]))
    page = Page(2040, 1.4, defs, gap=8)
    for skin, c in COATS.items():
        coat_parts(page, skin, c)
    body_parts(page)
    return page


def atlas(page):
    lines = ["ida.png", f"size: {page.width}, {page.height}", "filter: MipMapLinearLinear, Linear", "pma: true"]
    for name, part in page.parts.items():
        w, h = page.size(part)
        lines += [name, f"bounds: {part.left}, {part.top}, {w}, {h}"] + ["rotate: 90"] * part.turned
    return "\n".join(lines) + "\n"


# ---------------------------------------------------------------- the bones

class Bones:
    """Told by where they lie in the drawing; the file wants them as their parents see them."""

    def __init__(self):
        self.placed, self.list = {}, []

    def add(self, name, parent, x, y, angle=0, length=0, **more):
        x, y = x - 280, 1110 - y
        self.placed[name] = (len(self.list), x, y, angle)
        entry = {"name": name}
        if parent:
            px, py = self.seen_by(parent, x, y)
            entry |= {"parent": parent, "x": px, "y": py}
            angle -= 0 if more.get("transform") else self.placed[parent][3]
        else:
            entry |= {"x": x, "y": y}
        self.list.append({k: v for k, v in (entry | {"rotation": round(angle, 2), "length": length} | more).items() if v not in (0, None)})

    def seen_by(self, bone, x, y):
        _, bx, by, angle = self.placed[bone]
        c, s = math.cos(math.radians(angle)), math.sin(math.radians(angle))
        return round((x - bx) * c + (y - by) * s, 2), round((y - by) * c - (x - bx) * s, 2)


def make_bones():
    bones = Bones()
    bones.add("root", None, 280, 1110)
    bones.add("body", "root", X, 1110, 90, 550)
    bones.add("chest", "body", X, 560, 90, 90)
    bones.add("head", "chest", X, 470, 90, 300)
    bones.add("face", "head", X, 380, 90)
    bones.add("hem-left", "body", X - 160, 960, -90, 300)
    bones.add("hem-right", "body", X + 160, 960, -90, 300)
    # The arm bends down to the left on its way from the shoulder to the hand.
    shoulder, hand, upper, lower = (336, 556), (428, 652), 120, 115
    way = math.hypot(hand[0] - shoulder[0], hand[1] - shoulder[1])
    towards = -math.degrees(math.atan2(hand[1] - shoulder[1], hand[0] - shoulder[0]))
    inner = math.degrees(math.acos((upper ** 2 + way ** 2 - lower ** 2) / (2 * upper * way)))
    angle = math.radians(towards - inner)
    elbow = shoulder[0] + upper * math.cos(angle), shoulder[1] - upper * math.sin(angle)
    bones.add("upper-arm", "chest", *shoulder, towards - inner, upper)
    bones.add("forearm", "upper-arm", *elbow, -math.degrees(math.atan2(hand[1] - elbow[1], hand[0] - elbow[0])), lower)
    bones.add("lantern", "forearm", *hand, transform="onlyTranslation")
    bones.add("hold", "root", *hand)
    bones.add("offer", "chest", 188, 668, 160, 115)
    return bones


# ---------------------------------------------------------------- slots and skins

# From back to front: slot, its bone, what it shows at first.
SLOTS = [("lining", "head", "lining"), ("offered-hand", "offer", None), ("offered-forearm", "offer", None), ("cloak", "body", "cloak"), ("face", "head", "face"), ("eyes", "face", "eyes-calm"),
         ("mouth", "face", "mouth-calm"), ("speech", "face", None), ("hood", "head", "hood"), ("collar", "chest", "collar"),
         ("glow", "lantern", "glow"),
         ("upper-arm", "upper-arm", "upper-arm"), ("hand", "forearm", "hand"), ("forearm", "forearm", "forearm"), ("lantern", "lantern", "lantern")]


def picture(bones, bone, part):
    """A part where it lies in the drawing, whichever way its bone looks."""
    x, y = bones.seen_by(bone, part.x + part.w / 2 - 280, 1110 - part.y - part.h / 2)
    return {"x": x, "y": y, "rotation": -bones.placed[bone][3], "width": part.w, "height": part.h}


def along_bone(part, x=0):
    return {"x": x + part.x + part.w / 2, "y": -part.y - part.h / 2, "width": part.w, "height": part.h}


def cloak_mesh(bones, part, columns=6, rows=9):
    """A net over the cloak: its shoulders breathe with the chest, its hem hangs on two bones that sway."""
    uvs, vertices, triangles = [], [], []
    for row in range(rows + 1):
        for column in range(columns + 1):
            u, v = column / columns, row / rows
            uvs += [round(u, 4), round(v, 4)]
            px, py = part.x + u * part.w, part.y + v * part.h
            chest, sway = max(0, 1 - v * 2.5), max(0, v - .45) / .55
            weights = {"chest": chest, "hem-left": sway * (1 - u), "hem-right": sway * u}
            weights["body"] = 1 - sum(weights.values())
            used = {bone: w for bone, w in weights.items() if w > .0001}
            vertices.append(len(used))
            for bone, weight in used.items():
                vertices += [bones.placed[bone][0], *bones.seen_by(bone, px - 280, 1110 - py), round(weight, 4)]
            if row < rows and column < columns:
                a, b = row * (columns + 1) + column, (row + 1) * (columns + 1) + column
                triangles += [a, b, a + 1, a + 1, b, b + 1]
    return {"type": "mesh", "uvs": uvs, "vertices": vertices, "triangles": triangles, "hull": 2 * (columns + rows)}


def make_skins(bones, page):
    def coat(skin):
        def part(name):
            return name if skin == "default" else f"{skin}-{name}"
        shown = {name: {name: {"path": part(name)} | picture(bones, bone, page.parts[part(name)])}
                 for name, bone in (("lining", "head"), ("hood", "head"), ("collar", "chest"))}
        for name in ("upper-arm", "forearm"):
            shown[name] = {name: {"path": part(name)} | along_bone(page.parts[part(name)])}
        shown["offered-forearm"] = {"offered-forearm": {"path": part("forearm")} | along_bone(page.parts[part("forearm")])}
        return shown

    default = coat("default")
    default["cloak"] = {"cloak": cloak_mesh(bones, page.parts["cloak"])}
    default["face"] = {"face": picture(bones, "head", page.parts["face"])}
    for slot in ("eyes", "mouth", "speech"):
        default[slot] = {name: picture(bones, "face", part) for name, part in page.parts.items() if name.startswith(slot)}
    default["offered-hand"] = {"open-hand": along_bone(page.parts["open-hand"], 108)}
    default["hand"] = {"hand": along_bone(page.parts["hand"], 115)}
    for name in ("lantern", "glow"):
        default[name] = {name: picture(bones, "lantern", page.parts[name])}
    sea = coat("sea")
    sea["cloak"] = {"cloak": {"type": "linkedmesh", "path": "sea-cloak", "skin": "default", "parent": "cloak"}}
    return [{"name": "default", "attachments": default}, {"name": "sea", "attachments": sea}]


# ---------------------------------------------------------------- movements

def swing(*keys, member=("value",)):
    """Keys (time, value...) with a soft start and end of each way."""
    out = []
    for i, (time, *values) in enumerate(keys):
        key = {"time": time} | dict(zip(member, values))
        if i + 1 < len(keys):
            end, *goals = keys[i + 1]
            third = (end - time) * .37
            key["curve"] = [round(n, 4) for value, goal in zip(values, goals) for n in (time + third, value, end - third, goal)]
        out.append(key)
    return out


def show(*keys):
    return {"attachment": [{"time": time, "name": name} for time, name in keys]}


def make_animations():
    xy = ("x", "y")
    idle = {
        "bones": {
            "chest": {"translate": swing((0, 0, 0), (2, 4, 0), (4, 0, 0), member=xy), "scale": swing((0, 1, 1), (2, 1, 1.015), (4, 1, 1), member=xy)},
            "head": {"rotate": swing((0, -1), (2.2, 1.4), (4, -1))},
            "hem-left": {"rotate": swing((0, 1.5), (1.8, -2), (4, 1.5))},
            "hem-right": {"rotate": swing((0, -1.5), (2.4, 2), (4, -1.5))},
            "hold": {"translate": swing((0, 0, 0), (2, 1, 5), (4, 0, 0), member=xy)},
            "lantern": {"rotate": swing((0, -3), (1, 3), (2, -3), (3, 3), (4, -3))},
        },
        "slots": {"glow": {"alpha": swing((0, 1), (.7, .8), (1.5, 1), (2.3, .75), (3.1, .95), (4, 1))}},
    }
    # High up and to and fro, twice, and down again.
    wave = {
        "bones": {
            "hold": {"translate": swing((0, 0, 0), (.5, 60, 230), (.8, 20, 245), (1.1, 80, 225), (1.4, 20, 245), (1.7, 70, 228), (2.3, 0, 0), member=xy)},
            "lantern": {"rotate": swing((0, 0), (.4, -14), (.8, 18), (1.1, -18), (1.4, 18), (1.7, -14), (2.1, 8), (2.3, 0))},
            "head": {"rotate": swing((0, 0), (.5, -4), (1.7, -4), (2.3, 0))},
        },
    }
    # The free hand moves out or in within `seconds` and then stays there until the animation repeats, long after the
    # player has read on. Without repeating, it would start again with each of her lines.
    def free_hand(seconds, comes_out):
        hidden, out, repeats_after = (150, -30), (0, 0), 600
        begin, end = (hidden, out) if comes_out else (out, hidden)
        parts = {"offered-forearm": "offered-forearm", "offered-hand": "open-hand"}
        return {
            "bones": {"offer": {"translate": swing((0, *begin), (seconds, *end), (repeats_after, *end), member=xy)}},
            "slots": {slot: show((0, part), (seconds, part if comes_out else None)) for slot, part in parts.items()},
        }

    # Between blinks the face below shows its own eyes.
    blink = {"slots": {"eyes": show((3.1, "eyes-asleep"), (3.23, "eyes-asleep"))}}
    shapes = {"o": "speech-open", "s": "speech-small", " ": None}
    talk = {"slots": {"speech": show(*((round(i * .09, 2), shapes[shape]) for i, shape in enumerate("oso sos oss oos ")))}}
    faces = {mood: {"slots": {"eyes": show((0, f"eyes-{mood}")), "mouth": show((0, f"mouth-{mood}"))}} for mood in ("calm", "glad", "worried")}
    return {"idle": idle, "wave": wave, "offer": free_hand(.6, True), "withdraw": free_hand(.5, False), "blink": blink, "talk": talk} | faces


def main():
    folder = Path(__file__).resolve().parent.parent / "characters"
    folder.mkdir(exist_ok=True)
    page = make_page()
    page.save(folder / "ida.png", premultiplied=True)
    (folder / "ida.atlas").write_text(atlas(page))
    bones = make_bones()
    skeleton = {
        "skeleton": {"spine": "4.0.64", "x": -250, "y": -190, "width": 510, "height": 1190},
        "bones": bones.list,
        "slots": [{"name": slot, "bone": bone} | ({"attachment": shown} if shown else {}) | ({"blend": "additive"} if slot == "glow" else {}) for slot, bone, shown in SLOTS],
        "ik": [{"name": "arm", "bones": ["upper-arm", "forearm"], "target": "hold"}],
        "skins": make_skins(bones, page),
        "animations": make_animations(),
    }
    (folder / "ida.json").write_text(json.dumps(skeleton, separators=(",", ":")) + "\n")


if __name__ == "__main__":
    main()
