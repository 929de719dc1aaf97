"""The basic shapes of SVG: as presets where office programs have one, else as paths."""
import math
from typing import NamedTuple

from ..svg.document import Element, local_name
from ..svg.length import length
from ..svg.path import Path, parse_path, parse_points, transformed
from ..svg.style import Style
from .geometry import Box, path_bounds
from .items import RECTANGLE, Outline, Preset, Shape

ELLIPSE = Preset("ellipse")
CIRCLE_HANDLE = 4 / 3 * (math.sqrt(2) - 1)


class BasicShape(NamedTuple):
    """A shape in its own coordinates."""

    path: Path
    box: Box
    preset: Preset | None = None
    """The office shape that fills `box` in the same way."""


def basic_shape(element: Element, style: Style, page: Box) -> BasicShape | None:
    """The geometry of an element; None when it draws nothing."""
    match local_name(element):
        case "rect":
            return _rectangle(element, style, page)
        case "circle" | "ellipse":
            return _ellipse(element, style, page)
        case "line":
            x1, y1, x2, y2 = (
                _measure(element, style, name, whole) or 0.0
                for name, whole in (("x1", page.width), ("y1", page.height), ("x2", page.width), ("y2", page.height))
            )
            path = [("M", x1, y1), ("L", x2, y2)]
        case "polyline" | "polygon" as kind:
            path = parse_points(element.get("points"), is_closed=kind == "polygon")
        case "path":
            written = style.get("d") or ""
            path = parse_path(
                written[written.find("(") + 1 :].strip("\"') ") if written.startswith("path(") else written
            )
        case _:
            return None
    return BasicShape(path, path_bounds(path)) if len(path) > 1 else None


def _measure(element: Element, style: Style, name: str, whole: float) -> float | None:
    """A geometry attribute; most of them may be written as a style too."""
    written = (
        style.get(name) if name in ("x", "y", "width", "height", "cx", "cy", "r", "rx", "ry") else element.get(name)
    )
    return length(written, whole, style.font_size)


def _rectangle(element: Element, style: Style, page: Box) -> BasicShape | None:
    x, y = _measure(element, style, "x", page.width) or 0.0, _measure(element, style, "y", page.height) or 0.0
    width, height = _measure(element, style, "width", page.width), _measure(element, style, "height", page.height)
    if not width or not height or width < 0 or height < 0:
        return None
    box = Box(x, y, width, height)
    rx, ry = _measure(element, style, "rx", page.width), _measure(element, style, "ry", page.height)
    rx, ry = (ry if rx is None else rx) or 0.0, (rx if ry is None else ry) or 0.0
    rx, ry = min(max(rx, 0.0), width / 2), min(max(ry, 0.0), height / 2)
    if not rx or not ry:
        return BasicShape(rectangle_path(box), box, RECTANGLE)
    path = rounded_path(box, rx, ry)
    if rx == width / 2 and ry == height / 2:
        return BasicShape(path, box, ELLIPSE)
    return BasicShape(path, box, rounded(box, rx) if abs(rx - ry) < 0.01 * rx else None)


def _ellipse(element: Element, style: Style, page: Box) -> BasicShape | None:
    cx, cy = _measure(element, style, "cx", page.width) or 0.0, _measure(element, style, "cy", page.height) or 0.0
    if local_name(element) == "circle":
        rx = ry = _measure(element, style, "r", math.hypot(page.width, page.height) / math.sqrt(2))
    else:
        rx, ry = _measure(element, style, "rx", page.width), _measure(element, style, "ry", page.height)
        rx, ry = ry if rx is None else rx, rx if ry is None else ry
    if not rx or not ry or rx < 0 or ry < 0:
        return None
    box = Box(cx - rx, cy - ry, 2 * rx, 2 * ry)
    return BasicShape(ellipse_path(cx, cy, rx, ry), box, ELLIPSE)


def rounded(box: Box, radius: float) -> Preset:
    shorter = min(box.width, box.height)
    return Preset("roundRect", (("adj", round(min(radius / shorter, 0.5) * 100000)),))


def rectangle_path(box: Box) -> Path:
    x, y, width, height = box
    return [("M", x, y), ("L", x + width, y), ("L", x + width, y + height), ("L", x, y + height), ("Z",)]


def rounded_path(box: Box, rx: float, ry: float) -> Path:
    left, top, right, bottom = box.x, box.y, box.right, box.bottom
    h, v = rx * (1 - CIRCLE_HANDLE), ry * (1 - CIRCLE_HANDLE)
    return [
        ("M", left + rx, top),
        ("L", right - rx, top),
        ("C", right - h, top, right, top + v, right, top + ry),
        ("L", right, bottom - ry),
        ("C", right, bottom - v, right - h, bottom, right - rx, bottom),
        ("L", left + rx, bottom),
        ("C", left + h, bottom, left, bottom - v, left, bottom - ry),
        ("L", left, top + ry),
        ("C", left, top + v, left + h, top, left + rx, top),
        ("Z",),
    ]


def ellipse_path(cx: float, cy: float, rx: float, ry: float) -> Path:
    """Starts at three o'clock and runs clockwise, like SVG's; dashes depend on it."""
    h, v = rx * CIRCLE_HANDLE, ry * CIRCLE_HANDLE
    return [
        ("M", cx + rx, cy),
        ("C", cx + rx, cy + v, cx + h, cy + ry, cx, cy + ry),
        ("C", cx - h, cy + ry, cx - rx, cy + v, cx - rx, cy),
        ("C", cx - rx, cy - v, cx - h, cy - ry, cx, cy - ry),
        ("C", cx + h, cy - ry, cx + rx, cy - v, cx + rx, cy),
        ("Z",),
    ]


def drawn_path(shape: Shape) -> Path:
    """The path of an office shape on the page, presets included."""
    if isinstance(shape.geometry, Outline):
        return shape.geometry.path
    box = shape.frame.box
    match shape.geometry.name:
        case "ellipse":
            path = ellipse_path(*box.center, box.width / 2, box.height / 2)
        case "roundRect":
            radius = shape.geometry.adjustments[0][1] / 100000 * min(box.width, box.height)
            path = rounded_path(box, radius, radius)
        case "line":
            path = [("M", box.x, box.y), ("L", box.right, box.bottom)]
        case _:
            path = rectangle_path(box)
    return transformed(path, shape.frame.matrix)
