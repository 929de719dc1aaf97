"""Text on a path. On a circle it follows it; on other curves it is drawn straight, as it begins there."""
import math
from collections.abc import Sequence
from typing import NamedTuple

from ..svg.document import Document, Element
from ..svg.length import length
from ..svg.matrix import IDENTITY, Matrix, Point, rotation, translation
from .context import Context
from .fill import Fills
from .geometry import Box, Frame, box_around, flattened
from .items import ANCHORS, Curve, Label, Paragraph, TextBox
from .outline import basic_shape
from .text_box import line_runs
from .text_layout import lines_of

OFF_CIRCLE = 0.01
"""By how much of its radius a curve may leave a circle and still pass for one."""
FLATTEST = 20_000.0
"""The radius in pixels beyond which an arc is as good as straight."""
ABOVE_LINE = 0.33
"""Where office programs lead the curve through letters, in font sizes above the line on which they stand."""
HALF = 180.0


class Circle(NamedTuple):
    center: Point
    radius: float
    is_clockwise: bool

    def angle(self, point: Point) -> float:
        return math.degrees(math.atan2(point[1] - self.center[1], point[0] - self.center[0]))


def start_on_path(document: Document, guide: Element) -> Matrix:
    """Where a `textPath` begins."""
    points = _points(document, guide, IDENTITY)
    steps = [math.dist(a, b) for a, b in zip(points, points[1:])]
    left = length(guide.get("startOffset"), sum(steps)) or 0.0
    for (x, y), (end_x, end_y), step in zip(points, points[1:], steps):
        if left <= step:
            share = left / step if step else 0.0
            direction = math.degrees(math.atan2(end_y - y, end_x - x))
            return translation(x + (end_x - x) * share, y + (end_y - y) * share) @ rotation(direction)
        left -= step
    return translation(*points[-1]) if points else IDENTITY


def text_on_circle(
    document: Document, element: Element, guide: Element, here: Context, label: Label, fills: Fills
) -> TextBox | None:
    """The text as it follows a circle, if that is what its path is."""
    points, lines = _points(document, guide, here.matrix), lines_of(document, element, here.style)
    circle = _circle(points) if len(lines) == 1 else None
    if not circle:
        return None
    line, scale = lines[0], here.matrix.scale
    whole = sum(math.dist(a, b) for a, b in zip(points, points[1:]))
    begin = (length(guide.get("startOffset"), whole / scale) or 0.0) * scale
    middle = begin + (0.5 - ANCHORS[line.anchor]) * line.width * scale
    outwards = 1 if circle.is_clockwise else -1
    radius = circle.radius + outwards * (ABOVE_LINE * line.size - line.y) * scale
    sweep = math.degrees(line.width * scale / circle.radius)
    if radius <= line.size * scale or sweep > 350:
        return None
    at = circle.angle(points[0]) + outwards * math.degrees(middle / circle.radius)
    # What is meant to stand upright shall do so to the degree.
    at = float(round(at)) if abs(at - round(at)) < 0.2 else at
    x, y = circle.center
    frame = Frame(Box(x - radius, y - radius, 2 * radius, 2 * radius), (at + outwards * 90) % 360)
    ends = (math.radians(at + sweep * share / 8) for share in range(-4, 5))
    ink = box_around((x + radius * math.cos(end), y + radius * math.sin(end)) for end in ends)
    runs = line_runs(line, ink, here, fills)
    curve = Curve(circle.is_clockwise, max(HALF, min(359.0, 1.1 * sweep)))
    return TextBox(label, frame, [Paragraph([runs], "middle")], ink=ink.grown(0.5 * line.size * scale), curve=curve)


def _points(document: Document, guide: Element, matrix: Matrix) -> list[Point]:
    """The path under a `textPath`."""
    target = document.linked(guide)
    shape = basic_shape(target, document.style(target), Box(*document.view_box)) if target is not None else None
    chains = flattened(shape.path) if shape else []
    return [matrix.apply(*point) for point in chains[0]] if chains else []


def _circle(points: Sequence[Point]) -> Circle | None:
    """The circle on which all points lie."""
    if len(points) < 4:
        return None
    (ax, ay), (bx, by), (cx, cy) = points[0], points[len(points) // 3], points[2 * len(points) // 3]
    turn = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax)
    if abs(turn) < 1e-6:
        return None
    b, c = (bx - ax) ** 2 + (by - ay) ** 2, (cx - ax) ** 2 + (cy - ay) ** 2
    x, y = ((cy - ay) * b - (by - ay) * c) / (2 * turn), ((bx - ax) * c - (cx - ax) * b) / (2 * turn)
    radius, center = math.hypot(x, y), (ax + x, ay + y)
    slack = max(0.5, OFF_CIRCLE * radius)
    if radius > FLATTEST or any(abs(math.dist(point, center) - radius) > slack for point in points):
        return None
    return Circle(center, radius, turn > 0)
