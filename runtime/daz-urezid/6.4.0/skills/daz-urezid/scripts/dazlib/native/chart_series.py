"""The drawn marks of values: bars side by side or on top of each other, lines and areas."""
from collections.abc import Callable, Iterator, Sequence
from itertools import permutations
from statistics import median
from typing import NamedTuple

from ..drawing.items import Outline, Shape
from ..svg.path import Path
from .chart import Marks, own_paint
from .chart_drawing import THIN, ChartDrawing
from .payload import ChartData
from .scale import Scale, scale_through


class Spot(NamedTuple):
    """Where a value is drawn: its place along the categories, and the ends of its bar or the point of its line."""

    along: float
    tip: float
    foot: float


class DrawnSeries(NamedTuple):
    scale: Scale
    marks: list[Marks]
    """One for each series."""
    spots: list[list[Spot | None]]
    """For each series and category."""
    thickness: float = 0.0
    """Of a bar."""
    room: float = 0.0
    """Between the bars of one category."""
    stacked: bool = False


def read_series(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> DrawnSeries | None:
    """The marks of all series, given where the categories lie; None when they don't show these values."""
    if data.kind in ("line", "area"):
        return _lines(data, drawing, centers)
    groups = _solid_shapes(data, drawing, centers)
    return _bars(data, drawing, groups, _side_by_side, False) or _bars(
        data, drawing, groups, _on_top_of_each_other, True
    )


# Bars

Row = list[Shape | None]
"""The bar of each series at one category."""


def _solid_shapes(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> list[list[Shape]]:
    """The filled shapes at each category, without the grounds that are equally long behind all bars."""
    pitch = min((abs(b - a) for a, b in zip(centers, centers[1:])), default=1e9)
    solid = [shape for shape in drawing.shapes if shape.fill and -0.1 < _thickness(drawing, shape) < pitch]
    groups = [[shape for shape in solid if abs(drawing.along(shape.bounds) - center) < pitch / 2] for center in centers]
    lengths = [{_rounded_reach(drawing, shape) for shape in group} for group in groups]
    values = {value for series in data.series for value in series.values}
    grounds = set.intersection(*lengths) if len(groups) > 1 and len(values) > 1 else set()
    return [[shape for shape in group if _rounded_reach(drawing, shape) not in grounds] for group in groups]


def _thickness(drawing: ChartDrawing, shape: Shape) -> float:
    start, end = drawing.span(shape.bounds)
    return end - start


def _rounded_reach(drawing: ChartDrawing, shape: Shape) -> tuple[int, int]:
    start, end = drawing.reach(shape.bounds)
    return round(start), round(end)


def _bars(
    data: ChartData,
    drawing: ChartDrawing,
    groups: Sequence[Sequence[Shape]],
    arrange: Callable[..., Iterator[list[Row]]],
    stacked: bool,
) -> DrawnSeries | None:
    """Bars that are as long as their values, in the first arrangement in which they are."""
    for rows in arrange(data, drawing, groups):
        columns = list(zip(*rows))
        if not all(any(column) for column in columns):
            continue
        scale, spots = _measured(data, drawing, columns, stacked)
        if scale:
            bars = [bar for column in columns for bar in column if bar]
            drawing.take(bars)
            thickness = median(_thickness(drawing, bar) for bar in bars)
            rooms = [
                abs(b.along - a.along) - thickness
                for one, next_one in zip(spots, spots[1:])
                for a, b in zip(one, next_one)
                if a and b
            ]
            return DrawnSeries(
                scale,
                [_bar_marks(column) for column in columns],
                spots,
                thickness,
                median(rooms) if rooms and not stacked else 0.0,
                stacked,
            )
    return None


def _measured(
    data: ChartData, drawing: ChartDrawing, columns: Sequence[Sequence[Shape | None]], stacked: bool
) -> tuple[Scale | None, list[list[Spot | None]]]:
    """The scale by which all bars reach from the value below them to their own."""
    pairs: list[tuple[float, float]] = []
    spots: list[list[Spot | None]] = []
    below = [0.0] * len(data.categories)
    for bars, series in zip(columns, data.series):
        spots.append([None] * len(bars))
        for i, (bar, value) in enumerate(zip(bars, series.values)):
            if bar is not None and value is not None:
                start, end = drawing.reach(bar.bounds)
                tip, foot = (end, start) if drawing.lies == (value >= 0) else (start, end)
                pairs += [(below[i] + value, tip), (below[i], foot)]
                spots[-1][i] = Spot(drawing.along(bar.bounds), tip, foot)
                below[i] += value if stacked else 0.0
    return scale_through(pairs, THIN), spots


def _side_by_side(data: ChartData, drawing: ChartDrawing, groups: Sequence[Sequence[Shape]]) -> Iterator[list[Row]]:
    """Bars with one end on a common line, of which the likeliest come first."""
    ends = [edge for group in groups for shape in group for edge in drawing.reach(shape.bounds)]
    feet = sorted(set(map(round, ends)), key=lambda level: -sum(abs(end - level) <= 1.5 for end in ends))
    for foot in feet[:8]:
        standing = (
            [shape for shape in group if any(abs(end - foot) <= 1.5 for end in drawing.reach(shape.bounds))]
            for group in groups
        )
        rows = [
            _row(data, i, sorted(bars, key=lambda bar: drawing.along(bar.bounds))) for i, bars in enumerate(standing)
        ]
        if all(rows):
            yield rows


def _on_top_of_each_other(
    data: ChartData, drawing: ChartDrawing, groups: Sequence[Sequence[Shape]]
) -> Iterator[list[Row]]:
    """All bars of a category from its foot on; the first series may lie at either end."""
    for backwards in (not drawing.lies, drawing.lies):
        rows = [
            _row(data, i, sorted(bars, key=lambda bar: drawing.level(bar.bounds), reverse=backwards))
            for i, bars in enumerate(groups)
        ]
        if all(rows):
            yield rows


def _row(data: ChartData, category: int, bars: Sequence[Shape]) -> Row | None:
    """A bar for each series. Values of nothing may have none."""
    seen = [series.values[category] not in (None, 0) for series in data.series]
    if len(bars) == len(seen):
        return list(bars)
    waiting = iter(bars)
    return [next(waiting) if here else None for here in seen] if len(bars) == sum(seen) else None


def _bar_marks(bars: Sequence[Shape | None]) -> Marks:
    """The fill of most bars, and those that differ."""
    fills = [own_paint(bar.fill, bar.bounds) if bar else None for bar in bars]
    usual = max(filter(None, fills), key=fills.count)
    return Marks(
        usual,
        next(bar.stroke for bar in bars if bar),
        points={i: fill for i, fill in enumerate(fills) if fill and fill != usual},
    )


# Lines and areas


def _lines(data: ChartData, drawing: ChartDrawing, centers: Sequence[float]) -> DrawnSeries | None:
    """Lines (or areas) with a point at each category, as high as its value."""
    fewest = min(sum(value is not None for value in series.values) for series in data.series)
    found = [
        (shape, points)
        for shape in drawing.shapes
        if isinstance(shape.geometry, Outline)
        and bool(shape.fill) == (data.kind == "area")
        and sum(map(bool, points := _points_at(shape.geometry.path, centers))) >= max(1, fewest)
    ]
    count = len(data.series)
    # Lines may be drawn in another order than their series are given.
    for chosen in permutations(found, count) if len(found) <= 5 else [found[:count]]:
        spots = [
            [point if value is not None else None for point, value in zip(points, series.values)]
            for series, (_, points) in zip(data.series, chosen)
        ]
        pairs = [
            (value, spot)
            for series, row in zip(data.series, spots)
            for value, spot in zip(series.values, row)
            if value is not None
        ]
        if len(chosen) < count or not all(spot for _, spot in pairs):
            continue
        if scale := scale_through([(value, spot.tip) for value, spot in pairs], THIN):
            marks = [_line_marks(drawing, shape, row, centers) for (shape, _), row in zip(chosen, spots)]
            return DrawnSeries(scale, marks, spots)
    return None


def _points_at(path: Path, centers: Sequence[float]) -> list[Spot | None]:
    """The point of a line at each category, if it has one there.

    An area's edge passes twice; there it is the point away from its foot.
    """
    points = [Spot(x, y, y) for *_, x, y in (segment for segment in path if len(segment) > 1)]
    foot = max(point.tip for point in points)
    return [
        max(
            (point for point in points if abs(point.along - center) <= 2),
            key=lambda point: foot - point.tip,
            default=None,
        )
        for center in centers
    ]


def _line_marks(drawing: ChartDrawing, line: Shape, spots: Sequence[Spot | None], centers: Sequence[float]) -> Marks:
    stroke = line.stroke
    drawing.take([line])
    if line.fill:
        # The upper edge of an area is often drawn once more, as a line of its own.
        edges = [
            shape
            for shape in drawing.shapes
            if shape.stroke
            and not shape.fill
            and isinstance(shape.geometry, Outline)
            and _points_at(shape.geometry.path, centers) == _points_at(line.geometry.path, centers)
        ]
        drawing.take(edges)
        stroke = next((edge.stroke for edge in edges), stroke)
    marks = Marks(
        line.fill and own_paint(line.fill, line.bounds),
        stroke,
        smooth=any(len(step) == 7 for step in line.geometry.path),
    )
    points = [spot for spot in spots if spot]
    dots = [
        shape
        for shape in drawing.shapes
        if shape is not line
        and shape.bounds.width <= 24
        and any(
            abs(shape.bounds.center[0] - point.along) <= 1.5 and abs(shape.bounds.center[1] - point.tip) <= 1.5
            for point in points
        )
    ]
    if len(dots) == len(points):
        drawing.take(dots)
        marks.dot, marks.dot_fill, marks.dot_size = dots[0].stroke, dots[0].fill, dots[0].bounds.width
    return marks
