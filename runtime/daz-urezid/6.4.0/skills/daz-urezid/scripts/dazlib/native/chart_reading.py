"""Reads the look of a chart from its drawing."""
from collections.abc import Iterable, Sequence
from statistics import mean, median
from typing import NamedTuple

from ..drawing.geometry import Box, union
from ..drawing.items import Item, Shape, TextBox
from ..drawing.outline import ELLIPSE
from .chart import Axis, Chart, Marks, plain_chart
from .chart_axes import LABEL_PLACES, category_labels, read_value_labels, value_axis
from .chart_drawing import THIN, ChartDrawing, font_of
from .chart_series import DrawnSeries, read_series
from .payload import ChartData
from .round_chart import round_chart
from .scale import Scale, scale_through
from .unread import unread


AXIS_GAP = 10.0
"""Between the plot and the labels of its axis, in pixels."""
LABEL_SHIFT = 5.0
"""By how many pixels the label of a category may miss its middle."""


class Fitted(NamedTuple):
    """A chart in its place, and what of the drawing isn't part of it."""

    box: Box
    content: Chart
    behind: list[Item]
    before: list[Item]


def fit_chart(data: ChartData, drawn: Sequence[Item], bounds: Box) -> Fitted:
    """The chart as drawn; a plain one within `bounds` when the drawing doesn't show these values."""
    read = {"pie": round_chart, "doughnut": round_chart, "scatter": _scattered}.get(data.kind, _upright)
    drawing = ChartDrawing(drawn, lies=data.kind == "bar")
    chart = read(data, drawing)
    if not chart:
        words = [data.title, data.unit, *data.categories, *(series.name for series in data.series)]
        rest = unread(drawn, words, bounds)
        return Fitted(rest.box, plain_chart(data, rest.font, rest.colors), rest.behind, rest.before)
    box = union([bounds, chart.plot, *(item.bounds for item in drawing.used)])
    behind, before = _rest(drawn, drawing.used)
    return Fitted(box, chart, behind, before)


def _rest(drawn: Sequence[Item], used: Sequence[Item]) -> tuple[list[Item], list[Item]]:
    """What isn't part of the chart: first what its marks cover, then what is seen before them."""
    explained = set(map(id, used))
    marks = [(i, item.bounds) for i, item in enumerate(drawn) if id(item) in explained and isinstance(item, Shape)]
    behind: list[Item] = []
    before: list[Item] = []
    for i, item in enumerate(drawn):
        if id(item) not in explained:
            met = [number for number, bounds in marks if item.bounds.grown(0.5).overlap(bounds)]
            (behind if met and i < min(met) else before).append(item)
    return behind, before


def _upright(data: ChartData, drawing: ChartDrawing) -> Chart | None:
    """A chart with one axis of categories."""
    labels = category_labels(data.categories, drawing)
    centers = [drawing.along(label.ink) for label in labels or ()]
    series = read_series(data, drawing, centers) if labels else None
    if not series:
        return None
    drawing.take(labels)
    scale = series.scale
    centers, apart = _true_centers(centers, series)
    pitch = abs(centers[-1] - centers[0]) / (len(centers) - 1) if len(centers) > 1 else 2 * series.thickness or 100.0
    margin = 0.0 if data.kind == "area" else pitch / 2
    span = min(centers) - margin, max(centers) + margin
    places = LABEL_PLACES.get("stacked" if series.stacked else data.kind, ())
    for marks, entry, spots in zip(series.marks, data.series, series.spots):
        read_value_labels(drawing, marks, entry.values, spots, places)
    values = value_axis(drawing, scale, span, _extremes(data, series.stacked))
    foot = drawing.lines_across(*span, [scale.at(min(max(0.0, values.low), values.high))])
    drawing.take(foot)
    backwards = centers[0] != centers[-1] and (centers[0] < centers[-1]) == drawing.lies
    categories = Axis(font_of(labels[0]), foot[0].stroke if foot else None, reversed=backwards)
    if apart > LABEL_SHIFT or not _beside_plot(labels, drawing, scale, values):
        # An office axis has its labels beside the plot, so these stay where they are drawn.
        drawing.leave(labels)
        categories.label = None
    elif not values.label and not values.step and (values.low <= 0 or not foot):
        values.low = min(values.low, _edge_at_labels(labels, drawing, scale))
    low, high = _ends((scale.at(values.low), scale.at(values.high)))
    plot = (
        Box(low, span[0], high - low, span[1] - span[0])
        if drawing.lies
        else Box(span[0], low, span[1] - span[0], high - low)
    )
    chart = Chart(data, series.marks, plot, categories, values, stacked=series.stacked)
    if series.thickness:
        _space_bars(chart, series, pitch)
    return chart


def _true_centers(labels: Sequence[float], series: DrawnSeries) -> tuple[list[float], float]:
    """The middle of each category as its values show it, and how far its label is off."""
    columns = [[spot.along for spot in column if spot] for column in zip(*series.spots)]
    shift = median(mean(column) - label for column, label in zip(columns, labels) if column)
    # Where a value is missing, the middle of the others would be none of the category.
    return [label + shift for label in labels], abs(shift)


def _beside_plot(labels: Sequence[TextBox], drawing: ChartDrawing, scale: Scale, values: Axis) -> bool:
    """Whether the labels of the categories stand before the lowest value, as seen from the others."""
    edge = scale.at(values.low)
    return all((drawing.level(label.ink) - edge) * scale.unit < 0 for label in labels)


def _edge_at_labels(labels: Sequence[TextBox], drawing: ChartDrawing, scale: Scale) -> float:
    """The value at which a plot ends just before its labels, since that is where office programs put them."""
    ends = [end for label in labels for end in drawing.reach(label.ink)]
    return scale.value(max(ends) + AXIS_GAP if scale.unit > 0 else min(ends) - AXIS_GAP)


def _space_bars(chart: Chart, series: DrawnSeries, pitch: float) -> None:
    beside = 1 if series.stacked else len(series.marks)
    gap = pitch - beside * series.thickness - (beside - 1) * series.room
    chart.gap = min(500.0, max(0.0, gap / series.thickness * 100))
    chart.overlap = 100.0 if series.stacked else min(100.0, max(-100.0, -series.room / series.thickness * 100))


def _extremes(data: ChartData, stacked: bool) -> tuple[float, float]:
    """The lowest and highest value that must find room. Only lines may leave out zero."""
    columns = zip(*(series.values for series in data.series))
    values = [value or 0.0 for column in columns for value in ([sum(filter(None, column))] if stacked else column)]
    low, high = _ends(values)
    return (low, high) if data.kind == "line" else (min(0.0, low), max(0.0, high))


def _scattered(data: ChartData, drawing: ChartDrawing) -> Chart | None:
    """Dots whose places tell two scales."""
    points = [
        (place, value, number)
        for number, series in enumerate(data.series)
        for place, value in zip(data.categories, series.values)
        if value is not None
    ]
    dots = [shape for shape in drawing.shapes if shape.fill and shape.geometry == ELLIPSE and shape.bounds.width <= 40]
    if not points or len(dots) != len(points) or not all(isinstance(place, (int, float)) for place, _, _ in points):
        return None
    places, heights, owners = zip(*points)
    xs, ys = zip(*(dot.bounds.center for dot in dots))
    across, up = scale_through(list(zip(places, xs)), THIN), scale_through(list(zip(heights, ys)), THIN)
    if not across or not up:
        return None
    drawing.take(dots)
    values = value_axis(drawing, up, _ends(xs), _ends(heights))
    drawing.lies = True
    categories = value_axis(drawing, across, _ends(ys), _ends(places))
    left, right = _ends((across.at(categories.low), across.at(categories.high)))
    top, bottom = _ends((up.at(values.low), up.at(values.high)))
    first = [dots[owners.index(number)] if number in owners else dots[0] for number in range(len(data.series))]
    marks = [Marks(dot=dot.stroke, dot_fill=dot.fill, dot_size=dot.bounds.width) for dot in first]
    return Chart(data, marks, Box(left, top, right - left, bottom - top), categories, values)


def _ends(values: Iterable[float]) -> tuple[float, float]:
    values = list(values)
    return min(values), max(values)
