#!/usr/bin/env python3
"""Creates the files in `story/` without the story compiler. Run it with: python3 make_story.py"""
import os
import struct
import zlib

COMMANDS = "Plotvane.Player.Commands."


class Record:
    def __init__(self, type_name, **members):
        self.type_name = type_name
        self.members = members


class Writer:
    """One file. Every record of a type must have the same members."""

    def __init__(self):
        self.types = {}
        self.counts = {}

    def count(self, value):
        if isinstance(value, Record):
            self.types.setdefault(value.type_name, sorted(value.members))
            for member in value.members.values():
                self.count(member)
        elif isinstance(value, (list, tuple)):
            for element in value:
                self.count(element)
        elif isinstance(value, dict):
            for pair in value.items():
                self.count(pair)
        elif isinstance(value, str):
            self.counts[value] = self.counts.get(value, 0) + 1

    @staticmethod
    def text(value):
        data = value.encode()
        size = len(data)
        head = b""
        while size > 127:
            head += bytes([size & 127 | 128])
            size >>= 7
        return head + bytes([size]) + data

    def value(self, value):
        if value is None:
            return b"\xff"
        if isinstance(value, bool) or isinstance(value, int):
            return b"\xf8" + struct.pack("<i", value)
        if isinstance(value, float):
            return b"\xf9" + struct.pack("<f", value)
        if isinstance(value, str):
            if value in self.pool:
                return b"\xfb" + bytes([self.pool.index(value)])
            return b"\xfa" + self.text(value)
        if isinstance(value, dict):
            return b"\xfd" + struct.pack("<i", len(value)) + b"".join(
                self.value(key) + self.value(element) for key, element in value.items())
        if isinstance(value, list):
            return b"\xfc" + struct.pack("<i", len(value)) + b"".join(map(self.value, value))
        index = list(self.types).index(value.type_name)
        return bytes([index]) + b"".join(
            self.value(value.members[name]) for name in self.types[value.type_name])

    def body(self, root):
        self.count(root)
        self.pool = [text for text, count in self.counts.items() if count > 1]
        assert len(self.pool) < 256
        body = struct.pack("<i", len(self.types))
        for name, members in self.types.items():
            body += self.text(name) + bytes([len(members)]) + b"".join(map(self.text, members))
        body += struct.pack("<i", len(self.pool)) + b"".join(map(self.text, self.pool))
        return body + self.value(root)


def write(path, root, form):
    body = Writer().body(root)
    if form == "version 1":
        data = b"TBSD\x01" + body
    else:
        deflate = zlib.compressobj(9, zlib.DEFLATED, -15)
        packed = {"plain": (0, body), "zlib": (1, zlib.compress(body, 9)),
                  "deflate": (2, deflate.compress(body) + deflate.flush())}[form]
        data = b"TBSD\x02" + struct.pack("<BiI", packed[0], len(body), zlib.crc32(body)) + packed[1]
    path = os.path.join(os.path.dirname(os.path.abspath(__file__)), "story", path)
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "wb") as file:
        file.write(data)


def command(kind, id, time, **members):
    return Record(COMMANDS + kind, id=id, startTime=float(time), **members)


def line(id, time, speaker, text):
    return command("Content", id, time, speaker=speaker, text=text)


def state(id, *commands):
    return Record("Plotvane.Player.Chapter+CommandState", id=id, commands=list(commands))


def chapter(id, *states):
    return Record("Plotvane.Player.Chapter", id=id, states=list(states))


def choice(id, time, text, next, condition=None, kind="UI.Choice", purchase=None):
    return command(kind, id, time, text=text, nextID=next, condition=condition, purchaseID=purchase)


write("chapters/one.bin", chapter(
    "one",
    state("station",
          command("Audio.PlayBGM", "music", 0, name="rain.ogg", fadeTime=1.0),
          command("Expression", "s1", 0, expression="trust = 1"),
          line("s2", 0.5, None, "It rains.\nThe\tplatform is empty."),
          command("Audio.PlaySFX", "s3", 1, name="train.ogg"),
          command("Expression", "s4", 1, expression="trust++"),
          line("s5", 2, "Mira", "<variable player/>, you came! (<variable = trust />)"),
          # Plotvane doesn't know this command. The next record isn't a command.
          command("Future.Glow", "glow", 2, strength=3),
          Record("Somebody.Elses.Record", id="odd"),
          line("s6", 3, "Mira", "Let us go."),
          command("UI.Popup", "s7", 4, title="Hint", text="Trust opens doors."),
          command("Condition", "s8", 4, condition="trust > 1", nextID="s10", elseID="s9"),
          line("s9", 5, "Mira", "Never shown."),
          command("UI.Text", "s10", 6, speaker="Mira", text="This way.", disableTyping=True),
          command("UI.WaitInput", "s11", 6.5, nextID="crossroads")),
    state("crossroads",
          command("UI.Text", "c1", 0, speaker="", text="Where to?", disableTyping=False),
          choice("c2", 0.5, "Alone, if <variable player/> dares", "garden", condition="trust > 5"),
          choice("c3", 0.5, "To the garden", "garden", condition="trust == 2"),
          choice("c4", 0.5, "To the harbour", "harbour", kind="UI.PremiumChoice", purchase="boat"),
          ),
    state("harbour",
          line("h1", 0, None, "Never shown either."),
          command("Jump", "h2", 1, nextID="evening")),
    state("garden",
          command("Expression", "g1", 0, expression="place = \"gar\" .. \"den\""),
          command("Expression", "g2", 0, expression="trust = trust + 10"),
          line("g3", 1, "Mira", "I like this <variable place/>."),
          command("UI.PopupYesNo", "g4", 2, title="Stay?", text="It is late.", nextYesID="evening", nextNoID="harbour")),
    state("evening",
          command("Audio.PlayVoice", "e1", 0, name="mira/night.ogg"),
          command("Expression", "e2", 0, expression="trust--"),
          line("e3", 0, "Mira", "Good night."),
          command("Expression", "e4", 1, expression="slept = true"),
          command("UI.ChapterEnd", "e5", 1)),
), "zlib")

write("chapters/two.bin", chapter(
    "two",
    state("start",
          # The variable has the same name as a type of sound.
          command("Expression", "e", 0, expression="music = 1"),
          command("Audio.PlayBGM", "m", 0, name="rain.ogg"),
          line("a", 0, None, "The second day."),
          command("UI.JumpToChapter", "b", 1, chapterId="one"))), "version 1")

write("chapters/three.bin", chapter(
    "three",
    # A loop that takes no time and ends after 250 repetitions.
    state("round", command("Jump", "r1", 0, nextID="and")),
    state("and", command("Expression", "r2", 0, expression="n++"),
          command("Condition", "r3", 0, condition="n >= 250", nextID="out", elseID="round")),
    state("out", command("UI.EpisodeEnd", "r4", 0))), "deflate")

write("chapters/circle.bin", chapter(
    "circle",
    state("round", command("Jump", "r1", 0, nextID="round"))), "deflate")

write("chapters/again.bin", chapter(
    "again",
    state("hall", line("h1", 0, None, "Which door?"), choice("h2", 1, "The left one", "hall"),
          choice("h3", 1, "The right one", "out")),
    state("out", command("UI.ChapterEnd", "o1", 0))), "deflate")


def package_chapter(id, path):
    return Record("Plotvane.Player.Drama.DramaData+Chapter", id=id, path=path, modules={}, assets=[])


def episode(id, name, *chapters):
    return Record("Plotvane.Player.Drama.DramaData+Episode", id=id, name=name, thumbnail=None,
                  chapters=list(chapters))


write("drama.dat", Record(
    "Data.DramaData", hash="", assets={}, choiceMetrics=None,
    drama=Record("Plotvane.Player.Drama.DramaData", id="drama", package="rain", lang="en",
                 defaultPlayerName="Ann", orientation=0, episodes=[
                     episode("e1", "Rain", package_chapter("one", "chapters/one.bin"),
                             package_chapter("two", "chapters/two.bin")),
                     episode("e2", "Circles", package_chapter("three", "chapters/three.bin"),
                             package_chapter("lost", "chapters/lost.bin"),
                             package_chapter("circle", "chapters/circle.bin"),
                             package_chapter("again", "chapters/again.bin"))])), "plain")
