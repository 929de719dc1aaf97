"""A native chart: its data and its look."""
from collections.abc import Sequence
from dataclasses import dataclass, field
from typing import NamedTuple

from ..drawing.geometry import Box
from ..drawing.items import Run
from ..drawing.paint import LinearGradient, Paint, RadialGradient, Stroke, main_color
from ..drawing.view import unit_box
from ..svg.color import Color
from .number_text import quoted
from .payload import ChartData

COLORS = tuple(map(Color, ("2563EB", "F97316", "10B981", "8B5CF6", "EF4444", "14B8A6", "F59E0B", "64748B")))
LABEL = Run("", "Arial", "Arial", 12.0, Color("475569"))
GRID = Stroke(Color("E2E8F0"), 1.0)


@dataclass(slots=True)
class Axis:
    """An axis without labels has `label` None; one without a line, `line` None."""

    label: Run | None = None
    line: Stroke | None = None
    grid: Stroke | None = None
    low: float | None = None
    high: float | None = None
    """Limits are None where the office program may choose them."""
    step: float | None = None
    number_format: str = "General"
    reversed: bool = False
    """Whether it runs against the direction of office charts: to the right, or upwards."""
    opposite: bool = False
    """Whether it stands on the other side of the plot than in office charts: on the right, or at the top."""
    every: int = 1
    """Of so many categories one is named."""


class ValueLabel(NamedTuple):
    font: Run
    number_format: str
    is_share: bool = False
    """Whether it shows the value's part of the whole."""


class Legend(NamedTuple):
    font: Run
    box: Box | None = None
    """Its place on the page, if it is drawn."""
    is_row: bool = True


@dataclass(slots=True)
class Marks:
    """How the values of one series are drawn."""

    fill: Paint | None = None
    stroke: Stroke | None = None
    outlined: bool = False
    """Whether the stroke runs around a whole area and not only along its values."""
    smooth: bool = False
    dot: Stroke | None = None
    dot_fill: Paint | None = None
    dot_size: float = 0.0
    """The diameter of the dots on a line, 0 for none."""
    dotted: frozenset[int] | None = None
    """The values that have dots, if not all have."""
    points: dict[int, Paint] = field(default_factory=dict)
    """Fills of single values that differ."""
    labels: dict[int, ValueLabel] = field(default_factory=dict)
    """Of single values."""
    label_place: str = ""


@dataclass(slots=True)
class Chart:
    data: ChartData
    marks: list[Marks]
    plot: Box | None = None
    """Where the values are drawn, on the page."""
    categories: Axis = field(default_factory=Axis)
    values: Axis = field(default_factory=Axis)
    gap: float = 60.0
    """Room between the bars of two categories, in per cent of a bar's width."""
    overlap: float = 0.0
    first_angle: float = 0.0
    hole: float = 55.0
    legend: Legend | None = None
    grouping: str = "clustered"
    """Or "stacked", "percentStacked" and, for lines and areas, "standard"."""
    lines: frozenset[int] = frozenset()
    """The series of a column chart that are lines."""
    starts_on_axis: bool = False
    """Whether the first category lies where the plot begins, not half a step behind."""

    @property
    def colors(self) -> list[str]:
        paints = [paint for marks in self.marks for paint in (marks.fill, *marks.points.values())]
        return [color.rgb for paint in paints if (color := main_color(paint))]


def own_paint(paint: Paint, box: Box) -> Paint:
    """A paint as seen from its shape, whose box is 1 wide and high: so the gradients of all bars are equal."""
    return paint.under(unit_box(box)) if isinstance(paint, LinearGradient | RadialGradient) else paint


def plain_chart(data: ChartData, font: Run | None = None, colors: Sequence[Color] = ()) -> Chart:
    """A chart of which only the data is known, and perhaps the font and the colours of its marks."""
    is_round = data.kind in ("pie", "doughnut")
    if len(colors) < (len(data.categories) if is_round else len(data.series)):
        colors = COLORS
    label = font or LABEL
    marks = []
    for i, series in enumerate(data.series):
        color = series.color or colors[i % len(colors)]
        is_line = data.kind in ("line", "scatter")
        marks.append(Marks(None, Stroke(color, 2.5), dot_fill=color, dot_size=7.0) if is_line else Marks(color))
        if is_round:
            marks[-1].points = {point: colors[point % len(colors)] for point in range(len(data.categories))}
    return Chart(
        data,
        marks,
        None,
        # The first of lying bars is read first, so it is at the top.
        Axis(label, Stroke(Color("94A3B8"), 1.0), reversed=data.kind == "bar"),
        Axis(label, None, GRID, number_format=f"General{quoted(data.unit)}"),
        grouping="clustered" if data.kind in ("bar", "column") else "standard",
        legend=Legend(label) if len(data.series) > 1 or is_round or data.legend else None,
    )
