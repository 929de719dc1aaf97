"""Where the lines of a text may stand: in its frame, and as far as the frame grows with them."""
import math
from collections.abc import Sequence
from typing import NamedTuple

from ..drawing.geometry import Box
from ..reading.deck import Deck, Slide
from ..reading.slide_object import SlideObject
from ..reading.text import TextBody

SLACK = 1.02
"""Fonts differ, and nobody sees two hundredths."""
TOUCH = 10.0
"""Frames are a little larger than what they hold, so they may overlap by so many pixels."""


class Room(NamedTuple):
    width: float
    height: float
    wraps: bool
    """Whether lines are broken that are too wide."""

    def rows(self, widths: Sequence[float]) -> int:
        if not self.wraps:
            return len(widths)
        return sum(max(1, math.ceil(width / (SLACK * self.width))) for width in widths)


def room_of(deck: Deck, slide: Slide, thing: SlideObject) -> Room:
    """Frames that grow do so over the page until they meet something."""
    body, box = thing.text, thing.frame.box
    page = Box(0, 0, deck.width, deck.height)
    others = [
        other.frame.bounds for other in slide.objects if other.frame and other is not thing and other.kind != "line"
    ]
    left, top, right, bottom = body.margins
    across, down = held(body)
    width = box.width if body.wraps else _longest(box, page, others, across)
    height = _longest(*map(_turned, (box, page)), [*map(_turned, others)], down) if body.grows else box.height
    return Room(max(1.0, width - left - right), height - top - bottom, body.wraps)


def held(body: TextBody) -> tuple[float, float]:
    """Which point of its frame stays where it is while the frame grows: 0 at the left and the top, 1 at the others."""
    align = next((paragraph.align for paragraph in body.paragraphs if paragraph.text.strip()), "l")
    across = 0.5 if body.centered else {"ctr": 0.5, "r": 1.0}.get(align, 0.0)
    return across, {"ctr": 0.5, "b": 1.0}.get(body.anchor, 0.0)


def _turned(box: Box) -> Box:
    """With its rows as columns."""
    return Box(box.y, box.x, box.height, box.width)


def _longest(box: Box, page: Box, others: Sequence[Box], point: float) -> float:
    """How wide a box can become that holds on to a point."""
    beside = [other for other in others if min(other.bottom, box.bottom) - max(other.y, box.y) > TOUCH]
    starts = [other.right for other in beside if other.x < box.x and other.right < box.right]
    ends = [other.x for other in beside if other.x > box.x and other.right > box.right]
    before = box.x - min(box.x, max([page.x, *starts]))
    behind = max(box.right, min([page.right, *ends])) - box.right
    return box.width + {0.0: behind, 0.5: 2 * min(before, behind), 1.0: before}[point]
