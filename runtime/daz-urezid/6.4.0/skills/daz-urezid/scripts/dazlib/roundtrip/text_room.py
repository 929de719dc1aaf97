"""How much room a text of the deck needs with new words."""
import re
from collections.abc import Sequence
from typing import NamedTuple

from ..fonts import font
from ..reading.slide_object import SlideObject
from ..reading.text import Run
from .room import SLACK, Room
from .text_edit import Line, lines_of, origins

LINE_HEIGHT = 1.2
CLOSER = 1.1
"""Many designs set their lines a little closer than usual."""
LIKELY = 0.4
"""Letters are hardly narrower or wider than reckoned by a larger share."""
SCALES = (1.0, 0.925, 0.85, 0.775, 0.7, 0.625, 0.55, 0.475, 0.4, 0.325, 0.25)
"""In these steps office programs make texts smaller."""
_words = re.compile(r"[^\s\u2e80-\uffff-]+").findall
"""Lines are also broken behind hyphens, and between Chinese characters."""
UPRIGHT = ("vert", "vert270", "eaVert", "mongolianVert", "wordArtVert", "wordArtVertRtl")


class Excess(NamedTuple):
    """By how much a text is too long, in pixels. All its lines count as one, but for a single one that is too wide."""

    needed: float
    available: float

    @property
    def percent(self) -> float:
        return 100 * (self.needed / self.available - 1)


class Breadth(NamedTuple):
    """In pixels."""

    word: float
    """Its longest word or figure, which nobody wants to see broken."""
    line: float


def breadth(old: Sequence[Line], texts: Sequence[str]) -> Breadth:
    """How wide new lines are in the look of the old ones."""
    pairs = [*zip(_looks(old, texts), texts)]
    words = (_width(look, word) for look, text in pairs for word in _words(text))
    return Breadth(max(words, default=0.0), max((_width(look, text) for look, text in pairs), default=0.0))


def is_reckoned(thing: SlideObject) -> bool:
    """Whether it can be told how much room a text has and needs."""
    return bool(thing.frame and lines_of(thing.text)) and thing.text.upright not in UPRIGHT


def excess(thing: SlideObject, texts: Sequence[str], room: Room) -> Excess | None:
    """What the new lines of a text need beyond their room, and beyond what the old ones took."""
    old = lines_of(thing.text)
    sizes, widths = _measured(old, texts, thing.text.scale)
    _, before = _measured(old, [line.text for line in old], thing.text.scale)
    pitch = LINE_HEIGHT * sum(sizes) / len(sizes)
    rows = CLOSER * max(1.0, room.height / pitch, room.rows(before))
    found = [Excess(room.rows(widths) * room.width, rows * room.width)]
    if not room.wraps:
        found.append(Excess(max(widths), SLACK * max(room.width, *before)))
    worst = max(found, key=lambda each: each.percent)
    return worst if worst.needed > worst.available else None


def fitting_scale(thing: SlideObject, texts: Sequence[str], room: Room) -> float:
    """How much smaller the new lines have to be for a box whose text shrinks.

    Reckoned from the scale of the old ones, which the program knew better than we do.
    """
    body, old = thing.text, lines_of(thing.text)
    before, after = (_largest(*_measured(old, lines), room) for lines in ([line.text for line in old], texts))
    if body.scale == 1:
        # There may have been room left.
        before = min(1.0, before)
    wanted = body.scale * (after / before)
    return max((scale for scale in (*SCALES, body.scale) if scale <= wanted), default=SCALES[-1])


def growth(thing: SlideObject, texts: Sequence[str], room: Room) -> tuple[float, float]:
    """How much wider and higher the frame of a text becomes with its new lines. Others stay as high as they were."""
    old = lines_of(thing.text)
    sizes, widths = _measured(old, texts, thing.text.scale)
    _, before = _measured(old, [line.text for line in old], thing.text.scale)
    left, _, right, _ = thing.text.margins
    # A frame that fits its text tells how wide the letters really are.
    true = (thing.frame.box.width - left - right) / (max(before) or 1.0)
    wider = 0.0 if room.wraps else (max(widths) - max(before)) * (true if abs(true - 1) < LIKELY else 1)
    return wider, LINE_HEIGHT * sum(sizes) / len(sizes) * max(0, room.rows(widths) - room.rows(before))


def _largest(sizes: Sequence[float], widths: Sequence[float], room: Room) -> float:
    """The scale at which lines just fit."""
    pitch = LINE_HEIGHT * sum(sizes) / len(sizes)
    widest = 0.0 if room.wraps else max(widths)

    def fits(scale: float) -> bool:
        rows = room.rows([scale * width for width in widths])
        return scale * pitch * rows <= CLOSER * room.height and scale * widest <= SLACK * room.width

    return next((scale for percent in range(400, 10, -2) if fits(scale := percent / 100)), 0.1)


def _measured(old: Sequence[Line], texts: Sequence[str], scale: float = 1.0) -> tuple[list[float], list[float]]:
    """The size and the width of each line in the look of the old one that it continues."""
    looks = _looks(old, texts)
    return [look.size * scale for look in looks], [_width(look, text) * scale for look, text in zip(looks, texts)]


def _looks(old: Sequence[Line], texts: Sequence[str]) -> list[Run]:
    looks = [max(line.runs, key=lambda run: len(run.text)) for line in old]
    return [looks[-1 if at is None else at] for at in origins([line.text for line in old], texts)]


def _width(look: Run, text: str) -> float:
    measures = font([name for name in (look.latin, look.east_asian) if name])
    return (measures.bold if look.bold else measures.regular).of(text) * look.size
