"""Straight lines that a page draws: the borders of tables."""
from collections.abc import Iterator
from typing import NamedTuple

from ...svg.matrix import Matrix, Point

THICKEST = 2.5
SHORTEST = 4.0
MOST_POINTS = 60_000
"""Pages with more of them show maps."""


class Rule(NamedTuple):
    """An upright or a level line, from its lower left end on."""

    x0: float
    y0: float
    x1: float
    y1: float

    @property
    def is_level(self) -> bool:
        return self.x1 - self.x0 > self.y1 - self.y0


class Path:
    def __init__(self) -> None:
        self.parts: list[list[Point]] = []

    def begin(self, point: Point) -> None:
        self.parts.append([point])

    def go_to(self, point: Point) -> None:
        if self.parts:
            self.parts[-1].append(point)

    def close(self) -> None:
        if self.parts:
            self.parts[-1].append(self.parts[-1][0])

    def rectangle(self, matrix: Matrix, x: float, y: float, width: float, height: float) -> None:
        corners = ((x, y), (x + width, y), (x + width, y + height), (x, y + height), (x, y))
        self.parts.append([matrix.apply(*corner) for corner in corners])

    def rules(self, is_stroked: bool) -> Iterator[Rule]:
        for part in self.parts:
            if thin := _rule(part):
                yield thin
            elif is_stroked:
                yield from filter(None, map(_rule, zip(part, part[1:])))


def _rule(points: list[Point] | tuple[Point, Point]) -> Rule | None:
    xs, ys = zip(*points)
    x0, x1, y0, y1 = min(xs), max(xs), min(ys), max(ys)
    width, height = x1 - x0, y1 - y0
    if min(width, height) > THICKEST or max(width, height) < SHORTEST:
        return None
    x, y = (x0 + x1) / 2, (y0 + y1) / 2
    return Rule(x0, y, x1, y) if width > height else Rule(x, y0, x, y1)
