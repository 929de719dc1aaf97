"""Drawn legends: a mark in the colour of each series, or of each slice, with its name behind."""
from collections.abc import Mapping, Sequence

from ..drawing.geometry import union
from ..drawing.items import Shape, TextBox
from ..drawing.paint import main_color
from ..svg.color import Color
from .chart import Chart, Legend
from .chart_drawing import ChartDrawing, font_of
from .payload import squeezed

WIDEST_MARK, HIGHEST_MARK = 45.0, 24.0
FARTHEST = 16.0
"""Between a mark and its name, in pixels."""
ALIGNED = 3.0
MARGIN = 6.0
"""Around the entries of an office legend."""
ROW = 200.0
"""How far behind a name something may stand that belongs to it."""


def read_legend(chart: Chart, drawing: ChartDrawing) -> Legend | None:
    """The legend, if it names everything in one row or column, in the order of the data, and nothing stands between."""
    texts: list[TextBox] = []
    marks: list[Shape] = []
    for name, color in _entries(chart).items():
        entry = next(
            (
                (text, found)
                for text in drawing.texts
                if squeezed(text.text) == name and (found := _marks_before(drawing, text, color))
            ),
            None,
        )
        if not entry:
            return None
        texts.append(entry[0])
        marks += entry[1]
    boxes = [text.ink for text in texts]
    is_row = _aligned([box.center[1] for box in boxes]) and _ascending([box.x for box in boxes])
    is_column = _aligned([box.x for box in boxes]) and _ascending([box.y for box in boxes])
    whole = union([*boxes, *(mark.bounds for mark in marks)])
    # Further texts in the rows of a column, such as values, belong to its names.
    around = whole.grown(FARTHEST) if is_row else whole._replace(width=whole.width + ROW)
    own = set(map(id, texts))
    if not is_row and not is_column or any(id(text) not in own and around.overlap(text.ink) for text in drawing.texts):
        return None
    drawing.take([*texts, *marks])
    return Legend(font_of(texts[0]), whole.grown(MARGIN), is_row)


def _entries(chart: Chart) -> Mapping[str, Color | None]:
    """What office programs list, with its colours."""
    if chart.data.kind in ("pie", "doughnut"):
        points = chart.marks[0].points
        return {squeezed(str(name)): main_color(points.get(i)) for i, name in enumerate(chart.data.categories)}
    return {
        squeezed(series.name): main_color(marks.fill or (marks.stroke and marks.stroke.paint) or marks.dot_fill)
        for series, marks in zip(chart.data.series, chart.marks)
    }


def _marks_before(drawing: ChartDrawing, text: TextBox, color: Color | None) -> list[Shape]:
    """The small things on the left of a text, if one of them has the colour."""
    near = [
        shape
        for shape in drawing.left_shapes
        if -1 <= text.ink.x - shape.bounds.right <= FARTHEST
        and shape.bounds.width <= WIDEST_MARK
        and shape.bounds.height <= HIGHEST_MARK
        and abs(shape.bounds.center[1] - text.ink.center[1]) <= 0.5 * text.ink.height
    ]
    paints = [paint for shape in near for paint in (shape.fill, shape.stroke and shape.stroke.paint)]
    # Areas let each other shine through, their marks needn't.
    colors = {found.rgb for paint in paints if (found := main_color(paint))}
    return near if color and color.rgb in colors else []


def _aligned(places: Sequence[float]) -> bool:
    return max(places) - min(places) <= ALIGNED


def _ascending(places: Sequence[float]) -> bool:
    return all(before < after for before, after in zip(places, places[1:]))
