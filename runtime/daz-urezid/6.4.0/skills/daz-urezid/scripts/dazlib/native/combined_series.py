"""Columns of which some series are drawn as lines, such as a target above the results."""
from collections.abc import Iterator, Sequence
from dataclasses import replace
from itertools import combinations

from ..drawing.items import Outline
from .chart_bars import read_bars
from .chart_drawing import THIN, ChartDrawing
from .chart_lines import read_lines
from .drawn_series import DrawnSeries
from .payload import ChartData

MOST_SERIES = 4
"""With more it isn't tried which of them are lines."""


def read_columns(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> DrawnSeries | None:
    """All series as bars, unless only some of them are and the others are lines on the same scale."""
    bars = read_bars(data, drawing, centers)
    if bars and bars.is_exact or all(shape.fill or not isinstance(shape.geometry, Outline) for shape in drawing.shapes):
        return bars
    for numbers in _choices(len(data.series)):
        trial = ChartDrawing(drawing.shapes, drawing.lies)
        some = read_bars(_only(data, set(range(len(data.series))) - numbers), trial, centers)
        lines = some and some.is_exact and read_lines(replace(_only(data, numbers), kind="line"), trial, centers)
        if lines and lines.is_exact and _agree(some, lines):
            drawing.used = trial.used
            return _together(some, lines, numbers)
    return bars


def _choices(count: int) -> Iterator[set[int]]:
    """Which series may be lines: a few of them rather than many, and the last rather than the first."""
    for size in range(1, count if count <= MOST_SERIES else 1):
        yield from map(set, combinations(reversed(range(count)), size))


def _only(data: ChartData, numbers: set[int]) -> ChartData:
    return replace(data, series=tuple(series for i, series in enumerate(data.series) if i in numbers))


def _agree(bars: DrawnSeries, lines: DrawnSeries) -> bool:
    places = [spot.tip for row in lines.spots for spot in row if spot]
    return all(abs(bars.scale.at(lines.scale.value(place)) - place) <= THIN for place in places)


def _together(bars: DrawnSeries, lines: DrawnSeries, numbers: set[int]) -> DrawnSeries:
    """In the order of the data."""
    waiting = {True: iter(zip(lines.marks, lines.spots)), False: iter(zip(bars.marks, bars.spots))}
    rows = [next(waiting[i in numbers]) for i in range(len(lines.marks) + len(bars.marks))]
    marks, spots = map(list, zip(*rows))
    return bars._replace(marks=marks, spots=spots, lines=frozenset(numbers))
