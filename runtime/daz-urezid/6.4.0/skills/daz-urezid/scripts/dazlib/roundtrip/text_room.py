"""How much room a text of the deck has, and how much it needs with new words."""
import math
from collections.abc import Sequence
from typing import NamedTuple

from ..drawing.geometry import Box
from ..fonts import font
from ..reading.slide_object import SlideObject
from ..reading.text import Run
from .text_edit import Line, lines_of, origins

LINE_HEIGHT = 1.2
SLACK = 1.02
"""Fonts differ, and nobody sees two hundredths."""
CLOSER = 1.1
"""Many designs set their lines a little closer than usual."""
SCALES = (1.0, 0.925, 0.85, 0.775, 0.7, 0.625, 0.55, 0.475, 0.4, 0.325, 0.25)
"""In these steps office programs make texts smaller."""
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
    sizes, widths = _measured(old, texts, body.scale)
    _, before = _measured(old, [line.text for line in old], body.scale)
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


def fitting_scale(thing: SlideObject, texts: Sequence[str]) -> float:
    """How much smaller the new lines have to be for a box whose text shrinks.

    Reckoned from the scale of the old ones, which the program knew better than we do.
    """
    body, old = thing.text, lines_of(thing.text)
    if not texts or not old or not thing.frame or not body.shrinks or not body.wraps or body.upright in UPRIGHT:
        return body.scale
    left, top, right, bottom = body.margins
    room = max(1.0, thing.frame.box.width - left - right), thing.frame.box.height - top - bottom
    before, after = (_largest(*_measured(old, lines), *room) for lines in ([line.text for line in old], texts))
    if body.scale == 1:
        # There may have been room left.
        before = min(1.0, before)
    wanted = body.scale * (after / before)
    return max((scale for scale in (*SCALES, body.scale) if scale <= wanted), default=SCALES[-1])


def _largest(sizes: Sequence[float], widths: Sequence[float], width: float, height: float) -> float:
    """The scale at which lines just fit into a box."""
    pitch = LINE_HEIGHT * sum(sizes) / len(sizes)
    scales = (percent / 100 for percent in range(400, 10, -2))
    room = CLOSER * height
    return next((s for s in scales if s * pitch * _rows([s * each for each in widths], width) <= room), 0.1)


def _measured(old: Sequence[Line], texts: Sequence[str], scale: float = 1.0) -> tuple[list[float], list[float]]:
    """The size and the width of each line in the look of the old one that it continues."""
    looks = [max(line.runs, key=lambda run: len(run.text)) for line in old]
    chosen = [looks[-1 if at is None else at] for at in origins([line.text for line in old], texts)]
    return [look.size * scale for look in chosen], [_width(look, text) * scale for look, text in zip(chosen, texts)]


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
