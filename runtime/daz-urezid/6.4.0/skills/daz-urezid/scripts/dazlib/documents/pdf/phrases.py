"""Phrases: words that stand side by side on one line, put together from the pieces in which a page draws them."""
import re
from collections import defaultdict
from collections.abc import Iterable
from math import ceil, floor
from typing import TYPE_CHECKING, NamedTuple

from ...fonts import EAST_ASIAN
from .direction import as_read
from .drawn_page import Piece
from .letters import CELL_GAP, begins_word

if TYPE_CHECKING:
    from .ruled_table import RuledTable

_leader = re.compile(r"(?:\s*[._…·]){5,}")
"""Dots that lead the eye to a number, and lines to write on."""
_is_number = re.compile(r"\s*[(+\-–−]?[0-9][0-9.,]*\)?\s*").fullmatch
FIGURE = 4
NUMBER_GAP = 0.55
"""Like `CELL_GAP`, between two numbers: their columns often stand close together."""


class Phrase(NamedTuple):
    text: str
    left: float
    base: float
    right: float
    size: float
    is_bold: bool
    table: "RuledTable | None" = None
    """A whole table stands in the order of a page like a line of its own."""


def weight(text: str) -> int:
    """How much a text says: a Chinese character as much as two Latin letters."""
    return sum(map(str.isalpha, text)) + len(EAST_ASIAN.findall(text))


class _Growing:
    __slots__ = ("texts", "left", "base", "right", "size", "bold")

    def __init__(self, piece: Piece) -> None:
        self.texts = [piece.text]
        self.left, self.base, self.right, self.size = piece.left, piece.base, piece.right, piece.size
        self.bold = len(piece.text) if piece.is_bold else 0

    def distance(self, piece: Piece) -> float | None:
        """How far a piece lies from this line, if it can continue it."""
        largest, smallest = max(self.size, piece.size), min(self.size, piece.size)
        room = 0.3 if smallest > 0.85 * largest else 0.55
        away = abs(self.base - piece.base)
        gap = piece.left - self.right
        widest = NUMBER_GAP if _are_figures(self.texts[-1], piece.text) else CELL_GAP
        if away > room * largest or gap > widest * largest or gap < -1.5 * largest:
            return None
        return away + abs(gap)

    def take(self, piece: Piece) -> None:
        if begins_word(self.texts[-1], piece.text, (piece.left - self.right) / (max(self.size, piece.size) or 1.0)):
            self.texts.append(" ")
        self.texts.append(piece.text)
        self.bold += len(piece.text) if piece.is_bold else 0
        self.right = max(self.right, piece.right)
        if piece.size > self.size:
            self.base, self.size = piece.base, piece.size

    def phrase(self) -> Phrase:
        text = "".join(self.texts)
        is_bold = 2 * self.bold > len(text)
        words = " ".join(_leader.sub(" ", as_read(text)).split())
        return Phrase(words, self.left, self.base, self.right, self.size, is_bold)


def phrases(pieces: Iterable[Piece]) -> list[Phrase]:
    """All pieces must be turned alike."""
    growing: list[_Growing] = []
    by_height: defaultdict[int, list[_Growing]] = defaultdict(list)
    seen = set()
    for piece in sorted(pieces, key=lambda piece: piece.left):
        # Some programs make letters bold by drawing them twice, a little apart.
        places = {(piece.text, x, y) for x in _around(piece.left) for y in _around(piece.base)}
        is_blank = not piece.text.strip()
        if not seen.isdisjoint(places) or (is_blank and piece.right - piece.left > CELL_GAP * piece.size):
            continue
        seen |= places
        height = int(piece.base // 16)
        near = [one for band in (height - 1, height, height + 1) for one in by_height[band]]
        found = min(
            ((away, at) for at, one in enumerate(near) if (away := one.distance(piece)) is not None), default=None
        )
        if found:
            near[found[1]].take(piece)
        elif not is_blank:
            growing.append(_Growing(piece))
            by_height[height].append(growing[-1])
    return [phrase for one in growing if (phrase := one.phrase()).text]


def _are_figures(one: str, other: str) -> bool:
    """Two numbers, one of them with some digits: formulas are full of short ones."""
    return max(len(one), len(other)) >= FIGURE and bool(_is_number(one) and _is_number(other))


def _around(place: float) -> tuple[int, int]:
    """In halves of a point. Two places share one of them when they are closer than that, and never from a point on."""
    return floor(2 * place), ceil(2 * place)
