"""Tables with drawn borders: these say which lines belong to one cell."""
from bisect import bisect_left
from collections import defaultdict
from collections.abc import Iterable, Iterator, Sequence
from itertools import groupby
from typing import NamedTuple

from .drawn_page import Piece
from .phrases import Phrase, phrases
from .reading_order import rows
from .rules import Rule

NEAR = 3.0
FEWEST_CELLS = 4
LONGEST_CELL = 2000
"""Longer texts stand in the frames of a page and not in a table."""
MOST_RULES = 4000
FILLED = 0.25


class Cell(NamedTuple):
    row: float
    column: int
    lines: tuple[Phrase, ...]


class RuledTable(NamedTuple):
    left: float
    bottom: float
    right: float
    top: float
    cells: tuple[Cell, ...]


def take_tables(pieces: Sequence[Piece], rules: Sequence[Rule]) -> tuple[list[RuledTable], list[Piece]]:
    """The tables of a page, and the pieces outside of them."""
    rest = list(pieces)
    tables = []
    for grid in _grids(rules) if len(rules) <= MOST_RULES else ():
        inside = [piece for piece in rest if grid.holds(piece)]
        if table := grid.table(inside):
            tables.append(table)
            taken = set(map(id, inside))
            rest = [piece for piece in rest if id(piece) not in taken]
    return tables, rest


def _grids(rules: Sequence[Rule]) -> Iterator["_Grid"]:
    """Rules that touch each other, the largest grids first, since others may stand in their cells."""
    groups: list[tuple[Rule, list[Rule]]] = []
    for rule in sorted({Rule(*map(round, rule)) for rule in rules}):
        # The room around a group, which is quicker to compare than all its rules.
        near = [(room, group) for room, group in groups if _touch(rule, room)]
        touched = [(room, group) for room, group in near if any(_touch(rule, other) for other in group)]
        if touched:
            groups = [one for one in groups if one not in touched]
        joined = [rule, *(other for _, group in touched for other in group)]
        groups.append((_room([rule, *(room for room, _ in touched)]), joined))
    grids = [_Grid(group) for _, group in groups if len(group) >= 4]
    yield from sorted(grids, key=lambda grid: (grid.left - grid.right) * (grid.top - grid.bottom))


def _room(rules: Sequence[Rule]) -> Rule:
    x0, y0, x1, y1 = zip(*rules)
    return Rule(min(x0), min(y0), max(x1), max(y1))


def _touch(one: Rule, other: Rule) -> bool:
    return (
        one.x0 <= other.x1 + NEAR
        and other.x0 <= one.x1 + NEAR
        and one.y0 <= other.y1 + NEAR
        and other.y0 <= one.y1 + NEAR
    )


class _Grid:
    def __init__(self, rules: Sequence[Rule]) -> None:
        self._level = [rule for rule in rules if rule.is_level]
        self._upright = [rule for rule in rules if not rule.is_level]
        self._xs = _places(rule.x0 for rule in self._upright)
        self._ys = _places(rule.y0 for rule in self._level)
        self.left, self.right = min(rule.x0 for rule in rules), max(rule.x1 for rule in rules)
        self.bottom, self.top = min(rule.y0 for rule in rules), max(rule.y1 for rule in rules)

    def holds(self, piece: Piece) -> bool:
        x, y = _middle(piece)
        return self.left - 1 < x < self.right + 1 and self.bottom < y < self.top

    def table(self, pieces: Sequence[Piece]) -> RuledTable | None:
        if len(self._xs) + len(self._ys) < 5 or not self._upright or not self._level:
            return None
        by_cell: defaultdict[tuple[int, int], list[Piece]] = defaultdict(list)
        for piece in pieces:
            if piece.text.strip():
                by_cell[self._cell(*_middle(piece))].append(piece)
        longest = max((sum(len(piece.text) for piece in found) for found in by_cell.values()), default=0)
        columns = len({column for _, column in by_cell})
        all_cells = len({row for row, _ in by_cell}) * columns
        if columns < 2 or longest > LONGEST_CELL or len(by_cell) < max(FEWEST_CELLS, FILLED * all_cells):
            return None
        cells = tuple(
            part
            for _, row in groupby(sorted(by_cell), key=lambda place: place[0])
            for part in _apart([Cell(*place, _lines(by_cell[place])) for place in row])
        )
        return RuledTable(self.left, self.bottom, self.right, self.top, cells)

    def _cell(self, x: float, y: float) -> tuple[int, int]:
        """Row and column of the cell around a place. Cells that are one have no border between them."""
        left = max((rule.x0 for rule in self._upright if rule.x0 <= x and rule.y0 <= y <= rule.y1), default=self.left)
        top = min((rule.y0 for rule in self._level if rule.y0 >= y and rule.x0 <= x <= rule.x1), default=self.top)
        return -bisect_left(self._ys, top - NEAR), bisect_left(self._xs, left - NEAR)


def _lines(pieces: Sequence[Piece]) -> tuple[Phrase, ...]:
    return tuple(line for row in rows(phrases(pieces)) for line in row)


def _apart(row: list[Cell]) -> list[Cell]:
    """Some tables have a rule below every fifth row only: then nearly all cells have a line at each height."""
    heights = sorted({round(line.base) for cell in row for line in cell.lines}, reverse=True)
    lines = sum(len(cell.lines) for cell in row)
    if len(row) < 3 or len(heights) < 2 or lines < 0.7 * len(row) * len(heights):
        return row
    return [
        Cell(cell.row + at / len(heights), cell.column, (line,))
        for at, height in enumerate(heights)
        for cell in row
        for line in cell.lines
        if round(line.base) == height
    ]


def _places(numbers: Iterable[float]) -> list[float]:
    places: list[float] = []
    for number in sorted(numbers):
        if not places or number - places[-1] > NEAR:
            places.append(number)
    return places


def _middle(piece: Piece) -> tuple[float, float]:
    return (piece.left + piece.right) / 2, piece.base + 0.3 * piece.size
