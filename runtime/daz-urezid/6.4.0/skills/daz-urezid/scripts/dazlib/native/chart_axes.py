"""Drawn axes, their labels and the lines of the grid, and the labels of values."""
from collections.abc import Sequence
from statistics import median

from ..drawing.items import TextBox
from .chart import Axis, Marks
from .chart_drawing import ChartDrawing, font_of
from .chart_series import Spot
from .number_text import format_of, units_of, written_number
from .payload import squeezed
from .scale import Scale

LABEL_PLACES = {
    "bar": ("outEnd", "inEnd", "ctr", "inBase"),
    "column": ("outEnd", "inEnd", "ctr", "inBase"),
    "stacked": ("ctr", "inEnd", "inBase"),
    "line": ("t", "b", "ctr"),
}
"""Where office charts can put the labels of values; other kinds allow no choice."""
LABEL_GAP = 4.0
FARTHEST_LABEL = 16.0
"""Labels that are drawn farther from each such place stay as they are."""


def category_labels(categories: Sequence[str | float], drawing: ChartDrawing) -> list[TextBox] | None:
    """One text for each category, evenly spaced in a row. The same words may stand elsewhere too."""
    options = [
        [text for text in drawing.texts if squeezed(text.text) == squeezed(str(category))] for category in categories
    ]
    if not all(options):
        return None
    certain = [drawing.reach(found[0].ink)[1] for found in options if len(found) == 1]
    line = median(certain or [drawing.reach(options[0][-1].ink)[1]])
    labels = [min(found, key=lambda text: abs(drawing.reach(text.ink)[1] - line)) for found in options]
    places = [drawing.along(label.ink) for label in labels]
    steps = [after - before for before, after in zip(places, places[1:])]
    even = not steps or min(steps) * max(steps) > 0 and max(steps) - min(steps) <= 5.0
    return labels if even and len(set(map(id, labels))) == len(labels) else None


def value_axis(drawing: ChartDrawing, scale: Scale, span: tuple[float, float], values: tuple[float, float]) -> Axis:
    """The axis of values from its labels, else from the lines of the grid, else around the values.

    `span` is where the categories begin and end, `values` what must find room.
    """
    ticks, code = _ticks(drawing, scale, span)
    if ticks:
        places = [value for value, _ in ticks]
        axis = Axis(font_of(ticks[0][1]), number_format=code)
        drawing.take(text for _, text in ticks)
    else:
        lines = sorted(scale.value(drawing.level(line.bounds)) for line in drawing.lines_across(*span))
        around = len(lines) >= 3 and lines[0] <= values[0] and values[1] <= lines[-1]
        places = lines if around else sorted({*lines, *values})
        axis = Axis()
    axis.low, axis.high = places[0], places[-1]
    steps = [after - before for before, after in zip(places, places[1:])]
    if len(steps) > 1 and max(steps) - min(steps) <= 0.05 * max(steps):
        axis.step = (places[-1] - places[0]) / len(steps)
        grid = drawing.lines_across(*span, [scale.at(place) for place in places])
        # The line at the foot may be the other axis, in a colour of its own.
        strokes = [line.stroke for line in grid]
        grid = [line for line in grid if strokes.count(line.stroke) > 1]
        drawing.take(grid)
        axis.grid = grid[0].stroke if grid else None
    return axis


def _ticks(drawing: ChartDrawing, scale: Scale, span: tuple[float, float]) -> tuple[list[tuple[float, TextBox]], str]:
    """The labels of an axis, which are numbers that stand at their own height beside the chart, and their format."""
    beside = [text for text in drawing.texts if not span[0] <= drawing.along(text.ink) <= span[1]]
    for unit in units_of([text.text for text in beside]):
        numbers = ((written_number(text.text), text) for text in beside)
        ticks = [(number.value * unit.size, text) for number, text in numbers if number]
        ticks = [tick for tick in ticks if abs(drawing.level(tick[1].ink) - scale.at(tick[0])) <= 7]
        ticks.sort(key=lambda tick: tick[0])
        code = format_of([(text.text, value) for value, text in ticks], unit) if len(ticks) >= 2 else None
        if code:
            return ticks, code
    return [], ""


def read_value_labels(
    drawing: ChartDrawing,
    marks: Marks,
    values: Sequence[float | None],
    spots: Sequence[Spot | None],
    places: Sequence[str],
) -> None:
    """Labels that show each value where an office chart can put them; `places` are the words to choose from."""
    shown = [(value, spot) for value, spot in zip(values, spots) if value is not None and spot]
    labels, code = _labels_of(drawing, shown)

    def miss(place: str) -> float:
        return median(
            abs(_label_level(drawing, label, spot, place) - drawing.level(label.ink))
            for label, (_, spot) in zip(labels, shown)
        )

    place = min(places, key=miss, default="") if code else ""
    if place and miss(place) <= FARTHEST_LABEL:
        drawing.take(labels)
        marks.label, marks.label_format, marks.label_place = font_of(labels[0]), code, place


def _labels_of(drawing: ChartDrawing, shown: Sequence[tuple[float, Spot]]) -> tuple[list[TextBox], str]:
    """The nearest text to each value that shows it, and their common format."""
    for unit in units_of([text.text for text in drawing.texts]):
        left = [(number, text) for text in drawing.texts if (number := written_number(text.text))]
        labels: list[TextBox] = []
        for value, spot in shown:
            near = [
                pair
                for pair in left
                if pair[0].shows(value, unit) and abs(drawing.along(pair[1].ink) - spot.along) <= FARTHEST_LABEL
            ]
            if not near:
                break
            nearest = min(near, key=lambda pair: abs(drawing.level(pair[1].ink) - spot.tip))
            left = [pair for pair in left if pair is not nearest]
            labels.append(nearest[1])
        else:
            code = format_of([(label.text, value) for label, (value, _) in zip(labels, shown)], unit)
            if code:
                return labels, code
    return [], ""


def _label_level(drawing: ChartDrawing, label: TextBox, spot: Spot, place: str) -> float:
    """Where an office chart puts the middle of a value's label."""
    start, end = drawing.reach(label.ink)
    away = (end - start) / 2 + LABEL_GAP
    outwards = away if spot.tip > spot.foot else -away
    return {
        "outEnd": spot.tip + outwards,
        "inEnd": spot.tip - outwards,
        "ctr": (spot.tip + spot.foot) / 2,
        "inBase": spot.foot + outwards,
        "t": spot.tip - away,
        "b": spot.tip + away,
    }[place]
