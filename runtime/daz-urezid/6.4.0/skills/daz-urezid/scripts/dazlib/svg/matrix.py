"""Affine transforms."""
import math
import re
from typing import NamedTuple

from .length import NUMBER, angle, length

Point = tuple[float, float]


class Matrix(NamedTuple):
    """Maps (x, y) to (a·x + c·y + e, b·x + d·y + f)."""

    a: float = 1.0
    b: float = 0.0
    c: float = 0.0
    d: float = 1.0
    e: float = 0.0
    f: float = 0.0

    def __matmul__(self, inner: "Matrix") -> "Matrix":
        """The transform that applies `inner` first."""
        a, b, c, d, e, f = self
        A, B, C, D, E, F = inner
        return Matrix(a * A + c * B, b * A + d * B, a * C + c * D, b * C + d * D, a * E + c * F + e, b * E + d * F + f)

    def apply(self, x: float, y: float) -> Point:
        return self.a * x + self.c * y + self.e, self.b * x + self.d * y + self.f

    @property
    def determinant(self) -> float:
        return self.a * self.d - self.b * self.c

    @property
    def scale(self) -> float:
        """By how much lengths grow, on the average of all directions."""
        return math.sqrt(abs(self.determinant))

    def inverse(self) -> "Matrix | None":
        a, b, c, d, e, f = self
        k = self.determinant
        if abs(k) < 1e-12:
            return None
        return Matrix(d / k, -b / k, -c / k, a / k, (c * f - d * e) / k, (b * e - a * f) / k)

    @property
    def keeps_right_angles(self) -> bool:
        """Whether rectangles stay rectangles, perhaps turned, scaled or mirrored."""
        return abs(self.a * self.c + self.b * self.d) <= 1e-6 * (self.a**2 + self.b**2 + self.c**2 + self.d**2)


IDENTITY = Matrix()


def translation(x: float, y: float) -> Matrix:
    return Matrix(1.0, 0.0, 0.0, 1.0, x, y)


def scaling(x: float, y: float) -> Matrix:
    return Matrix(x, 0.0, 0.0, y, 0.0, 0.0)


def rotation(degrees: float) -> Matrix:
    # Quarter turns stay exact, so that upright things aren't taken for slightly sheared ones.
    cos, sin = {0: (1.0, 0.0), 90: (0.0, 1.0), 180: (-1.0, 0.0), 270: (0.0, -1.0)}.get(
        degrees % 360, (math.cos(math.radians(degrees)), math.sin(math.radians(degrees)))
    )
    return Matrix(cos, sin, -sin, cos, 0.0, 0.0)


_call = re.compile(r"(?<![a-zA-Z])([a-zA-Z]+)\s*\(([^()]*)\)").finditer
_value = re.compile(rf"{NUMBER}[a-zA-Z%]*", re.ASCII).findall


def parse_transform(text: str | None, font_size: float = 16.0) -> Matrix:
    """A `transform` attribute or CSS property. An invalid list transforms nothing, as in browsers."""
    result = IDENTITY
    for call in _call(text) if text else ():
        step = _step(call[1], _value(call[2]), font_size)
        if step is None:
            return IDENTITY
        result = result @ step
    return result


def _step(name: str, written: list[str], font_size: float) -> Matrix | None:
    angles = [angle(value) for value in written]
    lengths = [length(value, font_size=font_size) for value in written]
    name = name.lower()
    if name in ("rotate", "skewx", "skewy"):
        if not angles or angles[0] is None:
            return None
        if name == "rotate":
            x, y = lengths[1:3] if len(lengths) == 3 else (0.0, 0.0)
            return translation(x or 0, y or 0) @ rotation(angles[0]) @ translation(-(x or 0), -(y or 0))
        slope = math.tan(math.radians(angles[0]))
        return Matrix(1, 0, slope, 1, 0, 0) if name == "skewx" else Matrix(1, slope, 0, 1, 0, 0)
    if None in lengths:
        return None
    match name, lengths:
        case "matrix", [_, _, _, _, _, _]:
            return Matrix(*lengths)
        case "translate", [x, *rest]:
            return translation(x, rest[0] if rest else 0.0)
        case "translatex", [x]:
            return translation(x, 0.0)
        case "translatey", [y]:
            return translation(0.0, y)
        case "scale", [x, *rest]:
            return scaling(x, rest[0] if rest else x)
        case "scalex", [x]:
            return scaling(x, 1.0)
        case "scaley", [y]:
            return scaling(1.0, y)
    return None
