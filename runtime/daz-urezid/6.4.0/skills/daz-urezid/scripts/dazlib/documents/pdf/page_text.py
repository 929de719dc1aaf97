"""What stands on a page, as phrases and tables that know their places."""
from collections import Counter
from typing import NamedTuple

from .drawn_page import DrawnPage, Piece
from .phrases import Phrase, phrases
from .ruled_table import RuledTable, take_tables
from .rules import Rule

_turns = {0: (1, 0), 1: (0, 1), 2: (-1, 0), 3: (0, -1)}


class PageText(NamedTuple):
    height: float
    phrases: list[Phrase]
    asides: list[Phrase]
    """What is turned another way than most of the page."""

    @property
    def has_words(self) -> bool:
        return bool(self.phrases)


def page_text(page: DrawnPage) -> PageText:
    pieces = _readable(page.pieces)
    letters: Counter[int] = Counter()
    for piece in pieces:
        letters[piece.turned] += len(piece.text)
    ways = [way for way, _ in letters.most_common()]
    if not ways:
        return PageText(page.height, [], [])
    rules = [_turned(rule, ways[0]) for rule in page.rules]
    tables, rest = take_tables([piece for piece in pieces if piece.turned == ways[0]], rules)
    found = [*map(_in_place, tables), *phrases(rest)]
    # Turned pages have the edges for head and foot elsewhere: nothing repeats at a height that they don't have.
    height = page.height if not ways[0] else 0.0
    asides = [phrase for way in ways[1:] for phrase in phrases(piece for piece in pieces if piece.turned == way)]
    return PageText(height, found, asides)


def _readable(pieces: list[Piece]) -> list[Piece]:
    """Scans may have their words behind the picture; elsewhere hidden words aren't meant for people."""
    shown = [piece for piece in pieces if not piece.is_hidden]
    return shown if any(piece.text.strip() for piece in shown) else pieces


def _turned(rule: Rule, way: int) -> Rule:
    along, up = _turns[way]
    points = [(x * along + y * up, y * along - x * up) for x, y in ((rule.x0, rule.y0), (rule.x1, rule.y1))]
    (x0, x1), (y0, y1) = (sorted(numbers) for numbers in zip(*points))
    return Rule(x0, y0, x1, y1)


def _in_place(table: RuledTable) -> Phrase:
    text = " ".join(line.text for cell in table.cells for line in cell.lines)
    # Its height is that of its last row, and its letters are too small to share a row with others.
    return Phrase(text, table.left, table.bottom, table.right, 1.0, False, table)
