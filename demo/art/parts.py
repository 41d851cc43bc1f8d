"""Packs the parts of a character onto one page."""
import subprocess
from dataclasses import dataclass


@dataclass
class Part:
    """A piece of a drawing: what lies in the box (x, y, w, h) of it."""
    drawing: str
    x: float
    y: float
    w: float
    h: float
    turned: bool = False  # lies on the page turned counter-clockwise
    left: int = 0         # of the page's pixels
    top: int = 0


class Page:
    """All parts, drawn `zoom` times as large as in their drawing. Whatever stands in `defs` serves all. A wider `gap`
    keeps them apart in smaller copies of the page."""

    def __init__(self, width, zoom=1.0, defs="", gap=3):
        self.width, self.zoom, self.defs, self.gap = width, zoom, defs, gap
        self.parts, self.height = {}, 0

    def add(self, name, drawing, x, y, w, h, turned=False):
        self.parts[name] = Part(drawing, x, y, w, h, turned)

    def size(self, part):
        """The upright part in whole pixels of the page."""
        return round(part.w * self.zoom), round(part.h * self.zoom)

    def pack(self):
        """In rows, the highest first, so that little room is lost."""
        gap = x = y = self.gap
        row = 0
        def on_page(part):
            return self.size(part)[::-1] if part.turned else self.size(part)
        for part in sorted(self.parts.values(), key=lambda p: -on_page(p)[1]):
            w, h = on_page(part)
            if x + w + gap > self.width:
                x, y, row = gap, y + row + gap, 0
            part.left, part.top = x, y
            x, row = x + w + gap, max(row, h)
        self.height = y + row + gap

    def save(self, file, premultiplied=False):
        self.pack()
        body = ""
        for part in self.parts.values():
            w, h = self.size(part)
            turn = f"translate({part.left},{part.top + w}) rotate(-90)" if part.turned else f"translate({part.left},{part.top})"
            # A pixel more on each side: whoever looks closely mixes the edge with what lies beyond.
            across, up = part.w / w, part.h / h
            box = f"{part.x - across} {part.y - up} {part.w + 2 * across} {part.h + 2 * up}"
            body += (f'<g transform="{turn}"><svg x="-1" y="-1" width="{w + 2}" height="{h + 2}" viewBox="{box}" '
                     f'preserveAspectRatio="none">{part.drawing}</svg></g>\n')
        drawing = (f'<svg xmlns="http://www.w3.org/2000/svg" width="{self.width}" height="{self.height}">'
                   f"<defs>{self.defs}</defs>{body}</svg>")
        subprocess.run(["rsvg-convert", "-o", file], input=drawing.encode(), check=True)
        if premultiplied:
            subprocess.run(["convert", file, "(", "-clone", "0", "-alpha", "extract", ")", "(", "-clone", "0", "-background", "black", "-alpha", "remove",
                            "-alpha", "off", ")", "-delete", "0", "+swap", "-compose", "CopyOpacity", "-composite", f"PNG32:{file}"], check=True)
