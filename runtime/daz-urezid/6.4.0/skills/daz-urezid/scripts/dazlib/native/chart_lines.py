"""Drawn lines and areas."""
from collections.abc import Iterator, Sequence
from itertools import permutations
from typing import NamedTuple

from ..drawing.geometry import flattened
from ..drawing.items import Outline, Shape
from ..drawing.paint import main_color
from ..svg.path import Path
from .chart import Marks, own_paint
from .chart_drawing import THIN, ChartDrawing
from .drawn_series import DrawnSeries, Spot
from .payload import ChartData
from .scale import Scale, scale_through

AT = 2.0
"""How near to a category its point lies, in pixels."""
LARGEST_DOT = 24.0
MOST_LINES = 5
"""Of more lines it isn't tried which shows which series."""


class DrawnLine(NamedTuple):
    shape: Shape
    points: list[Spot | None]
    """For each category."""


def read_lines(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> DrawnSeries | None:
    """Lines (or areas) with a point at each category, as high as its value; else those that run along most of them."""
    values = [series.values for series in data.series]
    choices = [("standard", values)]
    if data.kind == "area" and len(values) > 1:
        choices.append(("stacked", data.piled))
    fewest = max(1, min(sum(value is not None for value in row) for row in values))
    found = [line for line in _lines(data, drawing, centers, _points_at) if sum(map(bool, line.points)) >= fewest]
    for grouping, amounts in choices:
        for lines in _orders(found, len(values)):
            pairs = _pairs(amounts, lines)
            if pairs and (scale := scale_through(pairs, THIN)):
                return _read(drawing, lines, values, scale, True, grouping)
    longest = [
        line for line in _lines(data, drawing, centers, _heights_at) if 2 * sum(map(bool, line.points)) > len(centers)
    ]
    lines = _by_color(data, longest) or longest[: len(values)]
    if len(lines) < len(values):
        return None
    return _read(drawing, lines, values, _rough_scale(values, lines), False, "standard")


def _lines(data: ChartData, drawing: ChartDrawing, centers: Sequence[float], points_of) -> list[DrawnLine]:
    return [
        DrawnLine(shape, points_of(shape.geometry.path, centers))
        for shape in drawing.shapes
        if isinstance(shape.geometry, Outline) and bool(shape.fill) == (data.kind == "area")
    ]


def _orders(lines: Sequence[DrawnLine], count: int) -> Iterator[Sequence[DrawnLine]]:
    """Lines may be drawn in another order than their series are given."""
    if len(lines) >= count:
        yield from permutations(lines, count) if len(lines) <= MOST_LINES else [lines[:count]]


def _pairs(amounts: Sequence[Sequence[float | None]], lines: Sequence[DrawnLine]) -> list[tuple[float, float]] | None:
    """Each value with its height; none if one isn't drawn."""
    pairs = [
        (value, spot) for row, line in zip(amounts, lines) for value, spot in zip(row, line.points) if value is not None
    ]
    return [(value, spot.tip) for value, spot in pairs] if all(spot for _, spot in pairs) else None


def _points_at(path: Path, centers: Sequence[float]) -> list[Spot | None]:
    """The point of a line at each category, if it has one there.

    An area's edge passes twice; there it is the point away from its foot.
    """
    points = [Spot(x, y, y) for *_, x, y in (segment for segment in path if len(segment) > 1)]
    return [
        min((p for p in points if abs(p.along - center) <= AT), key=lambda p: p.tip, default=None) for center in centers
    ]


def _heights_at(path: Path, centers: Sequence[float]) -> list[Spot | None]:
    """How high a line passes each category, whether or not it has a point there."""
    pieces = [piece for chain in flattened(path) for piece in zip(chain, chain[1:])]

    def height(center: float) -> Spot | None:
        crossed = [
            y1 + (y2 - y1) * (center - x1) / (x2 - x1)
            for (x1, y1), (x2, y2) in pieces
            if x1 != x2 and min(x1, x2) - AT <= center <= max(x1, x2) + AT
        ]
        return Spot(center, min(crossed), min(crossed)) if crossed else None

    return [height(center) for center in centers]


def _by_color(data: ChartData, lines: Sequence[DrawnLine]) -> list[DrawnLine] | None:
    """For each series the line in its colour."""
    colored = {main_color(line.shape.fill or (line.shape.stroke and line.shape.stroke.paint)): line for line in lines}
    found = [colored.get(series.color) for series in data.series]
    return found if all(found) else None


def _rough_scale(values: Sequence[Sequence[float | None]], lines: Sequence[DrawnLine]) -> Scale:
    """On which the lines reach as high and as low as they are drawn."""
    given = [value for row in values for value in row if value is not None]
    heights = [spot.tip for line in lines for spot in line.points if spot]
    low, high = min(given), max(given)
    unit = (min(heights) - max(heights) or -1.0) / (high - low or 1.0)
    return Scale(max(heights) - unit * low, unit)


def _read(
    drawing: ChartDrawing,
    lines: Sequence[DrawnLine],
    values: Sequence[Sequence[float | None]],
    scale: Scale,
    is_exact: bool,
    grouping: str,
) -> DrawnSeries:
    spots = [
        [spot if value is not None else None for spot, value in zip(line.points, row)]
        for line, row in zip(lines, values)
    ]
    marks = [_marks(drawing, line, row) for line, row in zip(lines, spots)]
    return DrawnSeries(scale, is_exact, marks, spots, grouping)


def _marks(drawing: ChartDrawing, line: DrawnLine, spots: Sequence[Spot | None]) -> Marks:
    shape = line.shape
    drawing.take([shape])
    # Lines often have a ground of their own below them, and areas an edge.
    others = _drawn_alike(drawing, line)
    drawing.take(others)
    area = next((form for form in (shape, *others) if form.fill), None)
    edge = next((form for form in (shape, *others) if not form.fill), shape)
    marks = Marks(area and own_paint(area.fill, area.bounds), edge.stroke, outlined=edge is area)
    marks.smooth = any(len(step) == 7 for step in edge.geometry.path)
    dots = _dots(drawing, shape, spots)
    if dots:
        drawing.take(dots.values())
        first = next(iter(dots.values()))
        marks.dot, marks.dot_fill, marks.dot_size = first.stroke, first.fill, first.bounds.width
        marks.dotted = frozenset(dots) if len(dots) < sum(map(bool, spots)) else None
    return marks


def _drawn_alike(drawing: ChartDrawing, line: DrawnLine) -> list[Shape]:
    """The line along the same points as an area, or the area below a line."""
    points = [point for point in line.points if point]
    centers = [point.along for point in points]
    return [
        shape
        for shape in drawing.left_shapes
        if isinstance(shape.geometry, Outline)
        and bool(shape.fill) != bool(line.shape.fill)
        and all(
            other and abs(other.tip - point.tip) <= AT
            for other, point in zip(_points_at(shape.geometry.path, centers), points)
        )
    ][:1]


def _dots(drawing: ChartDrawing, line: Shape, spots: Sequence[Spot | None]) -> dict[int, Shape]:
    """The marks on single points, by category."""
    small = [shape for shape in drawing.shapes if shape is not line and shape.bounds.width <= LARGEST_DOT]
    dots: dict[int, Shape] = {}
    for i, spot in enumerate(spots):
        for shape in small if spot else ():
            x, y = shape.bounds.center
            if abs(x - spot.along) <= AT and abs(y - spot.tip) <= AT:
                dots[i] = shape
    return dots
