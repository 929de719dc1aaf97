"""How much room a text of the deck has, and how much it needs with new words."""
import math
from collections.abc import Sequence
from typing import NamedTuple

from ..drawing.geometry import Box
from ..fonts import font
from ..reading.slide_object import SlideObject
from ..reading.text import Run
from .text_edit import lines_of, origins

LINE_HEIGHT = 1.2
SLACK = 1.02
"""Fonts differ, and nobody sees two hundredths."""
CLOSER = 1.1
"""Many designs set their lines a little closer than usual."""
UPRIGHT = ("vert", "vert270", "eaVert", "mongolianVert", "wordArtVert", "wordArtVertRtl")


class Excess(NamedTuple):
    """By how much a text is too wide, in pixels. A text that wraps counts as one long line."""

    needed: float
    available: float
    wraps: bool
    fitting: int
    """How many characters would fit."""

    @property
    def percent(self) -> float:
        return 100 * (self.needed / self.available - 1)


def excess(thing: SlideObject, texts: Sequence[str], slide: Box) -> Excess | None:
    """What the new lines of a text need beyond their room, and beyond what the old ones took."""
    body, old = thing.text, lines_of(thing.text)
    if not body or not old or not thing.frame or body.upright in UPRIGHT:
        return None
    looks = [max(line.runs, key=lambda run: len(run.text)) for line in old]
    sources = origins([line.text for line in old], texts)
    widths, sizes = [], []
    for text, source in zip(texts, sources):
        look = looks[source if source is not None else -1]
        sizes.append(look.size * body.scale)
        widths.append(_width(look, text) * body.scale)
    before = [_width(look, line.text) * body.scale for look, line in zip(looks, old)]
    left, top, right, bottom = body.margins
    box = thing.frame.box
    if not body.wraps:
        align = body.paragraphs[old[0].paragraph].align
        return _beyond_slide(box, slide, max(widths, default=0), max(before), align, texts)
    width = max(1.0, box.width - left - right)
    height = (slide.bottom - box.y if body.grows else box.height) - top - bottom
    pitch = LINE_HEIGHT * (sum(sizes) / len(sizes) if sizes else 1.0)
    rows = CLOSER * max(1.0, height / pitch, _rows(before, width))
    needed, available = _rows(widths, width) * width, rows * width
    return Excess(needed, available, True, _fitting(texts, sum(widths), available)) if needed > available else None


def _beyond_slide(
    box: Box, slide: Box, needed: float, before: float, align: str, texts: Sequence[str]
) -> Excess | None:
    """A text that doesn't wrap grows over its frame, which does no harm as long as it stays on the slide."""
    middle = box.center[0]
    room = {"ctr": 2 * min(middle, slide.width - middle), "r": box.right}.get(align, slide.width - box.x)
    available = max(1.0, room, before)
    if needed <= SLACK * available:
        return None
    return Excess(needed, available, False, _fitting([max(texts, key=len)], needed, available))


def _rows(widths: Sequence[float], width: float) -> int:
    return sum(max(1, math.ceil(each / (SLACK * width))) for each in widths)


def _fitting(texts: Sequence[str], needed: float, available: float) -> int:
    return int(sum(map(len, texts)) * min(1.0, available / needed)) if needed else 0


def _width(look: Run, text: str) -> float:
    measures = font([name for name in (look.latin, look.east_asian) if name])
    return (measures.bold if look.bold else measures.regular).of(text) * look.size
