#!/usr/bin/env python3
"""Takes pictures of the story as the player shows it: covers for the season list, and those of the front page.

    ./photograph.py [--build FOLDER] [NAME...]

Needs the programs that ./play builds, and img2webp.
"""
import argparse
import shutil
import subprocess
import tempfile
from pathlib import Path

DEMO = Path(__file__).resolve().parent.parent
RATE = 10  # pictures a second of a film

# Parts of a chapter that nobody reads.
COVERS = {
    "episode-1": """stage rock
cast marta glad x=905 y=-250 scale=1.15
> Scene2D.AddObject objectID=gull descriptionID=gull
> Scene2D.MoveObjectXY objectID=gull x=75 y=262 scale=0.7
> Scene2D.MoveCameraXY x=90 y=110 scale=1.12""",
    "episode-2": """stage belfry
cast ida glad x=-95 y=-120 scale=1.1
> Scene2D.MoveCameraXY x=-10 y=60 scale=1.12""",
}

# Where the story is entered, what the reader does, and when a picture is taken; a film has two such moments.
SCENES = {
    "screenshot": {"chapter": ("1", "1-1.offer"), "taps": [], "at": [5.5]},
    "screenfilm": {"chapter": ("2", "1-2.meet.17"), "taps": [1.5, 6.2], "at": [1.2, 8.6]},
}


class Studio:
    def __init__(self, build, folder):
        self.bin, self.folder, self.story = build / "bin", Path(folder), build / "story/en"

    def play(self, story, size, lines, *options):
        """Follows a script and leaves its pictures in the folder."""
        (self.folder / "script").write_text("\n".join(lines) + "\n")
        subprocess.run([self.bin / "storyrun", story, "--size", size, "--out", self.folder, "--script", self.folder / "script", *options],
                       check=True, stdout=subprocess.DEVNULL)

    def covers(self, names):
        sources, out = self.folder / "sources", self.folder / "story"
        shutil.copytree(DEMO / "story", sources)
        (sources / "story.txt").write_text("package covers\nplayer P\nepisode 1 pictures/effects.webp Covers\nchapter covers\n")
        (sources / "covers.txt").write_text("\n".join(f"== {name}\n{COVERS[name]}\npause 9\n> UI.ChapterEnd\n" for name in COVERS))
        subprocess.run([self.bin / "compile-story", sources, DEMO, out], check=True)
        for name in names:
            self.play(out / "en", "1280x720", [f"3 shot {name}", "3.1 end"], "--from", f"covers.{name}")
            subprocess.run(["cwebp", "-quiet", "-q", "84", "-m", "6", "-resize", "640", "360", self.folder / f"{name}.png",
                            "-o", DEMO / f"pictures/{name}.webp"], check=True)

    def scene(self, name):
        chapter, start = SCENES[name]["chapter"]
        begin, end = SCENES[name]["at"][0], SCENES[name]["at"][-1]
        times = [begin + i / RATE for i in range(round((end - begin) * RATE) + 1)]
        # People move only while they are looked at: let them come to an end of what they say.
        actions = [(max(begin - 3, 0), "shot before")] + [(t, "tap 1 1") for t in SCENES[name]["taps"]] + [(t, f"shot {name}-{i:03}") for i, t in enumerate(times)]
        size = "1280x720" if len(times) == 1 else "720x405"
        self.play(self.story, size, [f"{t:.3f} {what}" for t, what in sorted(actions)] + [f"{end + 1} end"], "--chapter", chapter, "--from", start)
        pictures = sorted(self.folder.glob(f"{name}-*.png"))
        if len(pictures) == 1:
            subprocess.run(["cwebp", "-quiet", "-q", "88", "-m", "6", pictures[0], "-o", DEMO / f"{name}.webp"], check=True)
            return
        # Each picture is whole: differences alone would leave traces of what fades.
        subprocess.run(["img2webp", "-loop", "0", "-kmax", "1", "-d", str(round(1000 / RATE)), "-lossy", "-q", "60", "-m", "4", *pictures, "-o", DEMO / f"{name}.webp"],
                       check=True, stdout=subprocess.DEVNULL)


def main():
    options = argparse.ArgumentParser()
    options.add_argument("--build", type=Path, default=DEMO.parent / "build/play")
    options.add_argument("names", nargs="*", default=[*COVERS, *SCENES])
    chosen = options.parse_args()
    with tempfile.TemporaryDirectory() as folder:
        studio = Studio(chosen.build, folder)
        covers = [name for name in chosen.names if name in COVERS]
        if covers:
            studio.covers(covers)
        for name in chosen.names:
            if name in SCENES:
                studio.scene(name)


if __name__ == "__main__":
    main()
