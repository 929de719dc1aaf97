"""Colours, gradients and the stroke, as they cover a shape. All positions are in page coordinates."""
import math
from collections.abc import Sequence
from dataclasses import dataclass, replace
from typing import NamedTuple

from ..svg.color import Color, mix
from ..svg.matrix import Matrix, Point
from .geometry import Box


UNSEEN = 4
"""Colours that differ by so little in each of their 256 steps look the same."""


class Stop(NamedTuple):
    offset: float
    color: Color


@dataclass(frozen=True, slots=True)
class LinearGradient:
    """The colour depends on the value a·x + b·y + c, which runs from 0 at the first end to 1 at the other."""

    stops: tuple[Stop, ...]
    a: float
    b: float
    c: float

    def value(self, x: float, y: float) -> float:
        return self.a * x + self.b * y + self.c

    def under(self, matrix: Matrix) -> "LinearGradient":
        """The same colours for someone who sees the page through `matrix`."""
        a = self.a * matrix.a + self.b * matrix.b
        b = self.a * matrix.c + self.b * matrix.d
        return LinearGradient(self.stops, a, b, self.value(matrix.e, matrix.f))


@dataclass(frozen=True, slots=True)
class RadialGradient:
    """The colour depends on the distance from `center` in the direction-free measure of an ellipse."""

    stops: tuple[Stop, ...]
    to_unit: Matrix
    """Maps the ellipse on which the last stop lies to the circle of radius 1 about 0."""
    center: Point

    def value(self, x: float, y: float) -> float:
        return math.hypot(*self.to_unit.apply(x, y))

    def under(self, matrix: Matrix) -> "RadialGradient":
        back = matrix.inverse()
        return RadialGradient(self.stops, self.to_unit @ matrix, back.apply(*self.center) if back else self.center)


@dataclass(frozen=True, slots=True)
class Pattern:
    """One of the two-coloured patterns that office programs offer."""

    preset: str
    foreground: Color
    background: Color


@dataclass(frozen=True, slots=True)
class Tiles:
    """A picture that covers the shape."""

    png: bytes
    tile: Box
    """Where it lies on the page."""
    repeated: bool
    """Whether it goes on in all directions; else it covers the whole shape."""
    opacity: float = 1.0


Paint = Color | LinearGradient | RadialGradient | Pattern | Tiles


def faded(paint: Paint, opacity: float) -> Paint:
    if opacity >= 1:
        return paint
    match paint:
        case Color():
            return paint.faded(opacity)
        case Pattern(preset, foreground, background):
            return Pattern(preset, foreground.faded(opacity), background.faded(opacity))
        case LinearGradient(stops, a, b, c):
            return LinearGradient(_faded_stops(stops, opacity), a, b, c)
        case RadialGradient(stops, to_unit, center):
            return RadialGradient(_faded_stops(stops, opacity), to_unit, center)
        case Tiles():
            return replace(paint, opacity=paint.opacity * opacity)


def _faded_stops(stops: Sequence[Stop], opacity: float) -> tuple[Stop, ...]:
    return tuple(Stop(offset, color.faded(opacity)) for offset, color in stops)


def color_at(stops: Sequence[Stop], offset: float) -> Color:
    """The colour between the stops; the first and last reach on for ever."""
    if offset <= stops[0].offset:
        return stops[0].color
    for before, after in zip(stops, stops[1:]):
        if offset < after.offset:
            return mix(before.color, after.color, (offset - before.offset) / (after.offset - before.offset))
    return stops[-1].color


def stops_between(stops: Sequence[Stop], low: float, high: float) -> tuple[Stop, ...]:
    """What is seen of a gradient between two of its values, spread from 0 to 1."""
    if high - low < 1e-9:
        return (Stop(0.0, color_at(stops, low)),)
    seen = [Stop(0.0, color_at(stops, low))]
    seen += (Stop((offset - low) / (high - low), color) for offset, color in stops if low < offset < high)
    seen.append(Stop(1.0, color_at(stops, high)))
    return tuple(
        stop for i, stop in enumerate(seen) if i in (0, len(seen) - 1) or _matters(seen[i - 1], stop, seen[i + 1])
    )


def _matters(before: Stop, stop: Stop, after: Stop) -> bool:
    """Whether a stop's colour is another than the one that its neighbours make there anyway."""
    if after.offset - before.offset < 1e-9:
        return True
    expected = mix(before.color, after.color, (stop.offset - before.offset) / (after.offset - before.offset))
    distances = (abs(a - b) for a, b in zip(expected.channels, stop.color.channels))
    return max(distances) > UNSEEN or abs(expected.alpha - stop.color.alpha) > UNSEEN / 255


def main_color(paint: Paint | None) -> Color | None:
    """The one colour that comes nearest, for things that can have only one."""
    match paint:
        case LinearGradient() | RadialGradient():
            return color_at(paint.stops, 0.5)
        case Pattern():
            return paint.foreground
        case Tiles():
            return None
    return paint


@dataclass(frozen=True, slots=True)
class Arrow:
    """The head of a line."""

    kind: str
    """A word of DrawingML: "triangle", "stealth", "arrow", "diamond" or "oval"."""
    width: float
    length: float


@dataclass(frozen=True, slots=True)
class Stroke:
    paint: Paint
    width: float
    cap: str = "butt"
    join: str = "miter"
    miter_limit: float = 4.0
    dashes: tuple[float, ...] = ()
    """Lengths of lines and gaps in turn, an even number of them."""
    head: Arrow | None = None
    tail: Arrow | None = None
