"""Writes characters as skeleton files of the second kind: NAME_ske.json with NAME_tex.json and NAME_tex.png.

All places are told as they are in the drawing from which the parts of a character are cut; `origin` is the point in it
where the character stands. Bones lie unturned.
"""
import json
from pathlib import Path

FOLDER = Path(__file__).resolve().parent.parent / "characters"
FRAMES = 30  # a second
SOFT = [.42, 0, .58, 1]


class Armature:
    def __init__(self, name, page, origin=(0, 0)):
        self.name, self.page, self.origin = name, page, origin
        self.bones, self.slots, self.animations, self.more = {}, {}, [], {}

    def bone(self, name, parent=None, at=None):
        self.bones[name] = (parent, at or self.origin)

    def slot(self, name, bone, *displays, **more):
        self.slots[name] = (bone, displays, more)

    def seen_from(self, bone, x, y):
        bx, by = self.bones[bone][1]
        return round(x - bx, 2), round(y - by, 2)

    def picture(self, part, bone, x=0, y=0):
        """A part where it lies in the drawing, or beside it."""
        cut = self.page.parts[part]
        return {"name": part} | moved(*self.seen_from(bone, cut.x + cut.w / 2 + x, cut.y + cut.h / 2 + y))

    def mesh(self, part, bone, columns, rows, weigh=None):
        """A net over a part. `weigh` gives the share that each bone has in a point."""
        cut = self.page.parts[part]
        points = grid(cut, columns, rows)
        triangles = []
        for row in range(rows):
            for column in range(columns):
                a = row * (columns + 1) + column
                b = a + columns + 1
                triangles += [a, b, a + 1, a + 1, b, b + 1]
        mesh = {"name": part, "type": "mesh", "triangles": triangles,
                "uvs": [round(v, 4) for x, y in points for v in ((x - cut.x) / cut.w, (y - cut.y) / cut.h)]}
        if not weigh:
            return mesh | {"vertices": [v for point in points for v in self.seen_from(bone, *point)]}
        names, weights, used = list(self.bones), [], set()
        for point in points:
            shares = {names.index(name): round(share, 3) for name, share in weigh(*point).items() if share > .001}
            used |= set(shares)
            weights += [len(shares)] + [v for pair in shares.items() for v in pair]
        stands = lambda x, y: (round(x - self.origin[0], 2), round(y - self.origin[1], 2))
        return mesh | {"vertices": [v for point in points for v in stands(*point)], "weights": weights, "slotPose": [1, 0, 0, 1, 0, 0],
                       "bonePose": [v for number in sorted(used) for v in (number, 1, 0, 0, 1, *stands(*self.bones[names[number]][1]))]}

    def data(self):
        bones = []
        for name, (parent, at) in self.bones.items():
            bones.append({"name": name} | ({"parent": parent} | moved(*self.seen_from(parent, *at)) if parent else {}))
        return {"name": self.name, "type": "Armature", "bone": bones,
                "slot": [{"name": name, "parent": bone} | more for name, (bone, _, more) in self.slots.items()],
                "skin": [{"slot": [{"name": name, "display": list(shown)} for name, (_, shown, _) in self.slots.items() if shown]}],
                "animation": self.animations} | self.more


def moved(x, y):
    return {"transform": {"x": round(x, 2), "y": round(y, 2)}}


def grid(cut, columns, rows):
    return [(cut.x + cut.w * c / columns, cut.y + cut.h * r / rows) for r in range(rows + 1) for c in range(columns + 1)]


# Movements: pairs of a duration in frames and what holds at its start; the last one is the end.

def eased(*steps):
    return [{"duration": duration, "curve": SOFT} | says for duration, says in steps[:-1]] + [{"duration": 0} | steps[-1][1]]


def turns(*steps):
    return eased(*((duration, {"rotate": angle}) for duration, angle in steps))


def moves(*steps):
    return eased(*((duration, {"x": x, "y": y}) for duration, x, y in steps))


def shows(*steps):
    """Numbers of displays, -1 for none."""
    return [{"duration": duration, "value": number} for duration, number in steps]


def save(name, page, *armatures):
    FOLDER.mkdir(exist_ok=True)
    page.save(FOLDER / f"{name}_tex.png")

    def write(ending, data):
        (FOLDER / f"{name}_{ending}.json").write_text(json.dumps({"name": name} | data, separators=(",", ":")) + "\n")

    write("ske", {"version": "5.5", "frameRate": FRAMES, "armature": [armature.data() for armature in armatures]})
    # Counted in the units of the drawing, so that the parts are as large as they were there.
    unit = lambda pixels: round(pixels / page.zoom, 3)
    found = []
    for part, cut in page.parts.items():
        w, h = page.size(cut)
        found.append({"name": part, "x": unit(cut.left), "y": unit(cut.top), "width": unit(w), "height": unit(h)})
    write("tex", {"imagePath": f"{name}_tex.png", "width": unit(page.width), "height": unit(page.height), "SubTexture": found})
