"""Gradients and patterns that office programs draw otherwise than browsers, or not at all."""
import math
from collections.abc import Iterator

from ..drawing.fill import PRESETS
from ..drawing.geometry import Box
from ..drawing.gradient import gradient_paint
from ..drawing.outline import basic_shape
from ..drawing.paint import RadialGradient
from ..issue import Issue
from ..svg.document import Document, Element, local_name
from ..svg.matrix import IDENTITY, Point
from .page import CheckedPage
from .wording import named

UNIT = Box(0, 0, 1, 1)
"""The box of any shape, as gradients see it that go by `objectBoundingBox`."""
PATTERN_NAME = "data-pptx-pattern"
MOST_LINKS = 8


def centers_radial_gradients(page: CheckedPage) -> Iterator[Issue]:
    for element in page.document.elements:
        if local_name(element) != "radialGradient" or not _goes_by_shape(page.document, element):
            continue
        paint = gradient_paint(page.document, element, UNIT, IDENTITY)
        if isinstance(paint, RadialGradient) and math.dist(_focus(paint), (0.5, 0.5)) > 0.5 + 1e-6:
            yield Issue(f"radialGradient #{element.get('id', '')}: effective focus lies outside the circle of centre"
                        ' 0.5,0.5 and radius 0.5; write cx="0.5" cy="0.5" without fx and fy', "gradient", blocking=True)


def _focus(paint: RadialGradient) -> Point:
    """A focus outside the gradient's own circle moves to the edge of it."""
    x, y = paint.to_unit.apply(*paint.center)
    reach = max(1.0, math.hypot(x, y))
    back = paint.to_unit.inverse()
    return back.apply(x / reach, y / reach) if back else paint.center


def paints_lines_with_colors(page: CheckedPage) -> Iterator[Issue]:
    for element, style, _ in page.shown.values():
        kind = local_name(element)
        gradient = page.document.referenced(style.get("stroke")) if kind in ("line", "path", "polyline") else None
        if gradient is None or local_name(gradient) == "pattern" or not _goes_by_shape(page.document, gradient):
            continue
        shape = basic_shape(element, style, page.box)
        flat = "height" if shape and not shape.box.height else "width" if shape and not shape.box.width else None
        if flat:
            name = f"#{element.get('id')}" if element.get("id") else f"at {shape.box.x:g},{shape.box.y:g}"
            yield Issue(f"<{kind}> {name} has zero intrinsic {flat} and uses an objectBoundingBox"
                        " gradient, so it isn't drawn; use a filled rect or a plain colour", "gradient", blocking=True)


def _goes_by_shape(document: Document, gradient: Element) -> bool:
    """Whether a gradient measures by the box of the painted shape; it may take that from another gradient."""
    link: Element | None = gradient
    for _ in range(MOST_LINKS):
        if link is None or link.get("gradientUnits"):
            break
        link = document.linked(link)
    return link is None or link.get("gradientUnits") != "userSpaceOnUse"


def names_patterns(page: CheckedPage) -> Iterator[Issue]:
    for _, style, _ in page.shown.values():
        for name in ("fill", "stroke"):
            pattern = page.document.referenced(style.get(name))
            if pattern is None or local_name(pattern) != "pattern":
                continue
            linked = page.document.linked(pattern)
            names = (link.get(PATTERN_NAME) for link in (pattern, linked) if link is not None)
            if not PRESETS.intersection(names):
                yield Issue(f"pattern fill needs {PATTERN_NAME} with the name of a preset pattern, such as ltUpDiag:"
                            f" {named(pattern)} becomes a picture", "pattern")
