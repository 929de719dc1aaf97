"""Text on a path. It is drawn straight, from the place and in the direction in which the page begins it."""
import math

from ..svg.document import Document, Element
from ..svg.length import length
from ..svg.matrix import IDENTITY, Matrix, rotation, translation
from .geometry import Box, flattened
from .outline import basic_shape


def start_on_path(document: Document, guide: Element) -> Matrix:
    """Where a `textPath` begins."""
    target = document.linked(guide)
    shape = basic_shape(target, document.style(target), Box(*document.view_box)) if target is not None else None
    if not shape:
        return IDENTITY
    points = flattened(shape.path)[0]
    steps = [math.dist(a, b) for a, b in zip(points, points[1:])]
    left = length(guide.get("startOffset"), sum(steps)) or 0.0
    for (x, y), (end_x, end_y), step in zip(points, points[1:], steps):
        if left <= step:
            share = left / step if step else 0.0
            direction = math.degrees(math.atan2(end_y - y, end_x - x))
            return translation(x + (end_x - x) * share, y + (end_y - y) * share) @ rotation(direction)
        left -= step
    return translation(*points[-1])
