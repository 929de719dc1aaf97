"""Which drawn shapes can be the bars of a chart, and how they stand."""
from collections import Counter
from collections.abc import Iterator, Sequence
from typing import NamedTuple

from ..drawing.geometry import Box
from ..drawing.items import Shape
from ..drawing.paint import Paint, Stroke
from .chart_drawing import THIN, ChartDrawing
from .payload import ChartData

NEAR = 1.5
"""Ends that differ by no more pixels are meant to be one."""
SEAM = 4.0
"""The widest gap between bars that lie on each other."""
THICK = 5.0
"""Wider strokes are bars and no lines."""
MOST_FEET = 8
"""So many lines are tried on which the bars may stand."""


class Bar(NamedTuple):
    """A filled shape, or a thick stroke that looks like one."""

    shape: Shape
    bounds: Box
    fill: Paint
    stroke: Stroke | None


Row = list[Bar | None]
"""The bar of each series at one category."""


class Arrangement(NamedTuple):
    grouping: str
    foot: float
    rows: list[Row]

    @property
    def columns(self) -> list[Row]:
        """The bars of each series."""
        return list(map(list, zip(*self.rows)))


def arrangements(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> Iterator[Arrangement]:
    """All ways in which the drawn shapes can be bars, of which the likeliest come first."""
    groups = _bars_at(drawing, centers)
    ways = (("clustered", _side_by_side), ("stacked", _on_each_other))
    columns = list(zip(*(series.values for series in data.series)))
    for bars in (groups, _without_grounds(drawing, groups)):
        feet = _feet(drawing, bars)
        for grouping, arranged in ways if len(data.series) > 1 else ways[:1]:
            for foot in feet:
                rows = [arranged(drawing, group, foot, values) for group, values in zip(bars, columns)]
                is_whole = None not in rows and all(any(column) for column in zip(*rows))
                if is_whole and (len(rows) > 1 or _stands_around(drawing, rows[0], centers[0])):
                    yield Arrangement(grouping, foot, rows)


def thickness(drawing: ChartDrawing, bar: Bar) -> float:
    start, end = drawing.span(bar.bounds)
    return end - start


def _bars_at(drawing: ChartDrawing, centers: Sequence[float]) -> list[list[Bar]]:
    pitch = min((abs(b - a) for a, b in zip(centers, centers[1:])), default=1e9)
    found = [bar for shape in drawing.shapes if (bar := _as_bar(drawing, shape)) and thickness(drawing, bar) < pitch]
    return [[bar for bar in found if abs(drawing.along(bar.bounds) - center) < pitch / 2] for center in centers]


def _as_bar(drawing: ChartDrawing, shape: Shape) -> Bar | None:
    if shape.fill:
        return Bar(shape, shape.bounds, shape.fill, shape.stroke)
    start, end = drawing.span(shape.bounds)
    if not shape.stroke or end - start > THIN or shape.stroke.width <= THICK:
        return None
    half = shape.stroke.width / 2
    box = drawing.box((start - half, end + half), drawing.reach(shape.bounds))
    return Bar(shape, box, shape.stroke.paint, None)


def _without_grounds(drawing: ChartDrawing, groups: Sequence[Sequence[Bar]]) -> list[list[Bar]]:
    """Leaves out the grounds that are equally long behind all bars. A bar may well be as long as its ground."""
    grounds = set.intersection(*({_rounded_reach(drawing, bar) for bar in group} for group in groups))
    kept = []
    for group in groups:
        furthest_back = {_rounded_reach(drawing, bar): id(bar.shape) for bar in reversed(group)}
        left_out = {furthest_back[ground] for ground in grounds}
        kept.append([bar for bar in group if id(bar.shape) not in left_out])
    return kept


def _stands_around(drawing: ChartDrawing, row: Row, center: float) -> bool:
    """Whether the bars of the only category stand at its name, where the marks of a legend don't."""
    spans = [drawing.span(bar.bounds) for bar in row if bar]
    return min(start for start, _ in spans) <= center <= max(end for _, end in spans)


def _rounded_reach(drawing: ChartDrawing, bar: Bar) -> tuple[int, int]:
    start, end = drawing.reach(bar.bounds)
    return round(start), round(end)


def _feet(drawing: ChartDrawing, groups: Sequence[Sequence[Bar]]) -> list[int]:
    """The levels at which most bars begin or end."""
    ends = Counter(end for group in groups for bar in group for end in _rounded_reach(drawing, bar))
    return sorted(ends, key=lambda level: -sum(ends[level + i] for i in (-1, 0, 1)))[:MOST_FEET]


def _side_by_side(
    drawing: ChartDrawing, bars: Sequence[Bar], foot: float, values: Sequence[float | None]
) -> Row | None:
    """A bar for each value, from the first side on. Values of nothing may have none."""
    standing = [bar for bar in bars if any(abs(end - foot) <= NEAR for end in drawing.reach(bar.bounds))]
    standing.sort(key=lambda bar: drawing.along(bar.bounds))
    steps = (drawing.along(b.bounds) - drawing.along(a.bounds) for a, b in zip(standing, standing[1:]))
    if any(step <= thickness(drawing, standing[0]) / 4 for step in steps):
        return None
    if len(standing) == len(values):
        return list(standing)
    waiting = iter(standing)
    return [next(waiting) if value else None for value in values] if len(standing) == sum(map(bool, values)) else None


def _on_each_other(
    drawing: ChartDrawing, bars: Sequence[Bar], foot: float, values: Sequence[float | None]
) -> Row | None:
    """From the foot on, each where the one before ends; those below zero in the other direction."""
    row: Row = [None] * len(values)
    for is_below in (False, True):
        wanted = [i for i, value in enumerate(values) if value and (value < 0) == is_below]
        pile = _pile(drawing, bars, foot, towards_end=drawing.lies != is_below)
        if len(pile) < len(wanted):
            return None
        for i, bar in zip(wanted, pile):
            row[i] = bar
    return row


def _pile(drawing: ChartDrawing, bars: Sequence[Bar], foot: float, towards_end: bool) -> list[Bar]:
    near, far = (0, 1) if towards_end else (1, 0)
    pile: list[Bar] = []
    for bar in sorted(bars, key=lambda bar: drawing.reach(bar.bounds)[near], reverse=not towards_end):
        if abs(drawing.reach(bar.bounds)[near] - foot) <= (SEAM if pile else NEAR):
            pile.append(bar)
            foot = drawing.reach(bar.bounds)[far]
    return pile
