"""Boxes, and the measures of paths."""
import math
from collections.abc import Iterable, Iterator
from typing import NamedTuple

from ..svg.matrix import Matrix, Point
from ..svg.path import Path


class Box(NamedTuple):
    x: float
    y: float
    width: float
    height: float

    @property
    def right(self) -> float:
        return self.x + self.width

    @property
    def bottom(self) -> float:
        return self.y + self.height

    @property
    def center(self) -> Point:
        return self.x + self.width / 2, self.y + self.height / 2

    @property
    def corners(self) -> tuple[Point, Point, Point, Point]:
        """Top left, top right, bottom left, bottom right."""
        return (self.x, self.y), (self.right, self.y), (self.x, self.bottom), (self.right, self.bottom)

    def grown(self, margin: float) -> "Box":
        return Box(self.x - margin, self.y - margin, self.width + 2 * margin, self.height + 2 * margin)

    def contains(self, other: "Box", slack: float = 0.0) -> bool:
        return (
            self.x - slack <= other.x
            and other.right <= self.right + slack
            and self.y - slack <= other.y
            and other.bottom <= self.bottom + slack
        )

    def overlap(self, other: "Box") -> "Box | None":
        x, y = max(self.x, other.x), max(self.y, other.y)
        right, bottom = min(self.right, other.right), min(self.bottom, other.bottom)
        return Box(x, y, right - x, bottom - y) if right > x and bottom > y else None


def union(boxes: Iterable[Box]) -> Box | None:
    boxes = list(boxes)
    return (
        box_around([corner for box in boxes for corner in ((box.x, box.y), (box.right, box.bottom))]) if boxes else None
    )


def box_around(points: Iterable[Point]) -> Box:
    xs, ys = zip(*points)
    return Box(min(xs), min(ys), max(xs) - min(xs), max(ys) - min(ys))


class Frame(NamedTuple):
    """A box as office programs place it: first mirrored, then turned about its centre."""

    box: Box
    turn: float = 0.0
    """Degrees clockwise, from 0 up to 360."""
    mirrored: bool = False
    """Upside down."""

    @property
    def bounds(self) -> Box:
        """The upright box around the turned one."""
        if not self.turn:
            return self.box
        return box_around(self.matrix.apply(*corner) for corner in self.box.corners)

    @property
    def matrix(self) -> Matrix:
        """From the unturned box to the page."""
        (x, y), cos, sin = self.box.center, math.cos(math.radians(self.turn)), math.sin(math.radians(self.turn))
        flip = -1.0 if self.mirrored else 1.0
        a, b, c, d = cos, sin, -sin * flip, cos * flip
        return Matrix(a, b, c, d, x - a * x - c * y, y - b * x - d * y)


def frame(box: Box, matrix: Matrix) -> Frame:
    """Where `matrix` puts a box, provided that it keeps right angles."""
    x, y = matrix.apply(*box.center)
    width = box.width * math.hypot(matrix.a, matrix.b)
    height = box.height * math.hypot(matrix.c, matrix.d)
    turn = math.degrees(math.atan2(matrix.b, matrix.a)) % 360
    turn = 0.0 if min(turn, 360 - turn) < 0.005 else turn
    return Frame(Box(x - width / 2, y - height / 2, width, height), turn, matrix.determinant < 0)


def path_bounds(path: Path) -> Box:
    """The exact box around a path, the bellies of its curves included."""
    xs: list[float] = []
    ys: list[float] = []
    x = y = 0.0
    for segment in path:
        if len(segment) == 7:
            _, a, b, c, d, end_x, end_y = segment
            if not min(x, end_x) <= a <= max(x, end_x) or not min(x, end_x) <= c <= max(x, end_x):
                xs.extend(_turning_points(x, a, c, end_x))
            if not min(y, end_y) <= b <= max(y, end_y) or not min(y, end_y) <= d <= max(y, end_y):
                ys.extend(_turning_points(y, b, d, end_y))
            x, y = end_x, end_y
        elif len(segment) == 3:
            _, x, y = segment
        else:
            continue
        xs.append(x)
        ys.append(y)
    left, top = min(xs), min(ys)
    return Box(left, top, max(xs) - left, max(ys) - top)


def _turning_points(p: float, q: float, r: float, s: float) -> Iterator[float]:
    """Where a cubic curve turns back, along one axis."""
    a, b, c = s - p + 3 * (q - r), 2 * (p - 2 * q + r), q - p
    if abs(a) < 1e-9:
        times = [-c / b] if b else []
    else:
        root = b * b - 4 * a * c
        times = [(-b + sign * math.sqrt(root)) / (2 * a) for sign in (1, -1)] if root >= 0 else []
    for t in times:
        if 0 < t < 1:
            u = 1 - t
            yield u * u * u * p + 3 * u * t * (u * q + t * r) + t * t * t * s


def subpaths(path: Path) -> list[Path]:
    parts: list[Path] = []
    for segment in path:
        if segment[0] == "M":
            parts.append([])
        parts[-1].append(segment)
    return [part for part in parts if len(part) > 1]


def flattened(path: Path, tolerance: float = 0.2) -> list[list[Point]]:
    """Each subpath as a chain of points, no further from the curve than `tolerance`. Closed ones end at their start."""
    chains: list[list[Point]] = []
    for part in subpaths(path):
        chain = [part[0][1:]]
        for segment in part[1:]:
            if len(segment) == 3:
                chain.append(segment[1:])
            elif len(segment) == 7:
                chain.extend(_curve_points(chain[-1], segment, tolerance))
            elif chain[-1] != chain[0]:
                chain.append(chain[0])
        chains.append(chain)
    return chains


def _curve_points(start: Point, curve: tuple, tolerance: float) -> Iterator[Point]:
    x, y = start
    _, a, b, c, d, end_x, end_y = curve
    # The distance between a curve and its chords falls with the square of their number.
    bend = max(math.hypot(x - 2 * a + c, y - 2 * b + d), math.hypot(a - 2 * c + end_x, b - 2 * d + end_y))
    steps = min(64, max(1, math.ceil(math.sqrt(0.75 * bend / tolerance))))
    for i in range(1, steps):
        t = i / steps
        u = 1 - t
        p, q, r, s = u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t
        yield p * x + q * a + r * c + s * end_x, p * y + q * b + r * d + s * end_y
    yield end_x, end_y
