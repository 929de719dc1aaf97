"""What has been found out about the drawn marks of a chart's values."""
from typing import NamedTuple

from .chart import Marks
from .scale import Scale


class Spot(NamedTuple):
    """Where a value is drawn: its place along the categories, and the ends of its bar or the point of its line."""

    along: float
    tip: float
    foot: float


class DrawnSeries(NamedTuple):
    scale: Scale
    is_exact: bool
    """Whether every value lies on the scale. Charts that are drawn by eye have only a rough one."""
    marks: list[Marks]
    """One for each series."""
    spots: list[list[Spot | None]]
    """For each series and category."""
    grouping: str = "clustered"
    thickness: float = 0.0
    """Of a bar."""
    room: float = 0.0
    """Between the bars of one category."""
    lines: frozenset[int] = frozenset()
    """The series that are lines among bars."""
