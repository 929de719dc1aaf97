"""Charts whose marks can't be found in their drawing. They still take its fonts, colours and labels."""
from collections.abc import Sequence

from ..drawing.geometry import Box
from ..drawing.items import Item
from .axis_limits import ENDLESS, Reach, hold_zero, settle_limits
from .chart import Chart, plain_chart
from .chart_drawing import ChartDrawing, font_of
from .payload import ChartData
from .scale import Scale
from .unread import Fitted, is_readable, texts_among, unread
from .value_axis import read_ticks
from .value_labels import PLACES, read_loose_labels

ANYWHERE, ANYTHING = Reach(ENDLESS, -ENDLESS), Reach(-ENDLESS, ENDLESS)


def unread_chart(data: ChartData, drawn: Sequence[Item], bounds: Box) -> Fitted:
    drawing = ChartDrawing(drawn, lies=data.kind == "bar")
    chart = plain_chart(data)
    drawing.take(texts_among(drawn, _words(chart)))
    if data.values and is_readable(drawn, len(data.values)):
        _take_labels(chart, drawing)
    rest = unread(drawn, drawing.used, bounds)
    styled = plain_chart(data, rest.font, rest.palette)
    if len(data.series) == 1 and len(rest.colors) == len(data.categories) and data.kind in ("bar", "column"):
        styled.marks[0].points = dict(enumerate(rest.colors))
    for marks, labelled in zip(styled.marks, chart.marks):
        marks.labels, marks.label_place = labelled.labels, labelled.label_place
    styled.values = chart.values
    if styled.values.label and rest.font:
        styled.values.label = rest.font
    return Fitted(rest.box, styled, rest.behind, rest.before)


def _words(chart: Chart) -> list[object]:
    """What the chart writes itself."""
    names = [series.name for series in chart.data.series] if chart.legend else []
    categories = chart.data.categories if chart.data.kind != "scatter" else ()
    return [chart.data.title, *categories, *names]


def _take_labels(chart: Chart, drawing: ChartDrawing) -> None:
    values = Reach(min(chart.data.values), max(chart.data.values))
    is_round = chart.data.kind in ("pie", "doughnut")
    ticks = None if is_round else read_ticks(drawing, ANYWHERE, Scale(0.0, 1.0), False, values)
    if ticks:
        drawing.take(text for _, text in ticks.labels)
        axis = chart.values
        axis.label, axis.number_format, axis.step = font_of(ticks.labels[0][1]), ticks.number_format, ticks.step
        settle_limits(axis, ticks.reach, values, ANYTHING)
    if chart.data.kind in ("bar", "column", "area"):
        hold_zero(chart.values, values)
    for marks, series in zip(chart.marks, chart.data.series):
        read_loose_labels(drawing, marks, series.values)
        marks.label_place = PLACES.get(chart.data.kind, ("",))[0]
    if not ticks and all(marks.labels for marks in chart.marks):
        # Where every value is written, an axis says nothing new.
        chart.values.label = chart.values.grid = None
