"""A native chart: its data and its look."""
from collections.abc import Sequence
from dataclasses import dataclass, field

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
    step: float | None = None
    number_format: str = "General"
    reversed: bool = False
    """Whether it runs against the direction of office charts: to the right, or upwards."""


@dataclass(slots=True)
class Marks:
    """How the values of one series are drawn."""

    fill: Paint | None = None
    stroke: Stroke | None = None
    smooth: bool = False
    dot: Stroke | None = None
    dot_fill: Paint | None = None
    dot_size: float = 0.0
    """The diameter of the dots on a line, 0 for none."""
    points: dict[int, Paint] = field(default_factory=dict)
    """Fills of single values that differ."""
    label: Run | None = None
    label_format: str = "General"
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
    legend: Run | None = None
    stacked: bool = False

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
        marks.append(
            Marks(None if is_line else color, Stroke(color, 2.5) if is_line else None, dot_fill=color, dot_size=7.0)
        )
        if is_round:
            marks[-1].points = {point: colors[point % len(colors)] for point in range(len(data.categories))}
    return Chart(
        data,
        marks,
        None,
        Axis(label, Stroke(Color("94A3B8"), 1.0)),
        Axis(label, None, GRID, number_format=f"General{quoted(data.unit)}"),
        legend=label if len(data.series) > 1 or is_round or data.legend else None,
    )
