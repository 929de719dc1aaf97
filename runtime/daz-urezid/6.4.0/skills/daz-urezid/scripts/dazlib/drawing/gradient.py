"""Gradients as SVG defines them, turned into functions of the place on the page."""
from ..svg.color import BLACK, Color
from ..svg.document import Document, Element, local_name
from ..svg.length import length, share
from ..svg.matrix import IDENTITY, Matrix, parse_transform, scaling, translation
from .geometry import Box
from .paint import LinearGradient, Paint, RadialGradient, Stop, color_at
from .view import unit_box

MAX_STOPS = 60
MAX_LINKS = 8


def gradient_paint(document: Document, element: Element, box: Box, matrix: Matrix) -> Paint | None:
    """What `element` paints on something whose local bounding box is `box`; None when it paints nothing."""
    chain = _linked(document, element)
    stops = next((stops for link in chain if (stops := _stops(document, link))), ())
    if len(stops) < 2:
        return stops[0].color if stops else None

    def attribute(name: str) -> str | None:
        return next((link.get(name) for link in chain if link.get(name) is not None), None)

    in_page_units = attribute("gradientUnits") == "userSpaceOnUse"
    if not in_page_units and not (box.width and box.height):
        return None
    units = IDENTITY if in_page_units else unit_box(box)
    to_page = matrix @ units @ parse_transform(attribute("gradientTransform"))
    _, _, page_width, page_height = document.view_box

    def at(name: str, default: str, whole: float) -> float:
        return length(attribute(name) or default, whole if in_page_units else 1.0) or 0.0

    if local_name(element) == "linearGradient":
        x1, y1 = at("x1", "0%", page_width), at("y1", "0%", page_height)
        dx, dy = at("x2", "100%", page_width) - x1, at("y2", "0%", page_height) - y1
        square = dx * dx + dy * dy
        back = to_page.inverse()
        if not square or not back:
            return stops[-1].color
        along = LinearGradient(stops, dx / square, dy / square, -(x1 * dx + y1 * dy) / square)
        return _repeated(along.under(back), attribute("spreadMethod"))
    center_x, center_y = at("cx", "50%", page_width), at("cy", "50%", page_height)
    radius = at("r", "50%", (page_width + page_height) / 2)
    circle = to_page @ translation(center_x, center_y) @ scaling(radius, radius)
    back = circle.inverse()
    if not back:
        return stops[-1].color
    focus = at("fx", attribute("cx") or "50%", page_width), at("fy", attribute("cy") or "50%", page_height)
    return RadialGradient(stops, back, to_page.apply(*focus))


def middle_color(document: Document, element: Element) -> Color | None:
    """For things that can have only one colour."""
    stops = next((stops for link in _linked(document, element) if (stops := _stops(document, link))), ())
    return color_at(stops, 0.5) if stops else None


def _linked(document: Document, element: Element) -> list[Element]:
    """The gradient and those from which it takes what it doesn't say itself."""
    chain = [element]
    while len(chain) < MAX_LINKS and (linked := document.linked(chain[-1])) is not None and linked not in chain:
        chain.append(linked)
    return chain


def _stops(document: Document, element: Element) -> tuple[Stop, ...]:
    stops: list[Stop] = []
    for child in element:
        if isinstance(child.tag, str) and local_name(child) == "stop" and len(stops) < MAX_STOPS:
            style = document.style(child)
            color = style.color("stop-color", BLACK).faded(style.share("stop-opacity"))
            # Offsets never fall: a smaller one counts as the one before.
            stops.append(Stop(max(share(child.get("offset"), 0.0), stops[-1].offset if stops else 0.0), color))
    return tuple(stops)


def _repeated(gradient: LinearGradient, method: str | None) -> LinearGradient:
    """A repeating gradient with its repetitions written out, a few to each side."""
    if method not in ("repeat", "reflect"):
        return gradient
    stops = []
    for turn in range(-4, 5):
        mirrored = method == "reflect" and turn % 2
        for offset, color in reversed(gradient.stops) if mirrored else gradient.stops:
            stops.append(Stop(turn + (1 - offset if mirrored else offset), color))
    return LinearGradient(tuple(stops), gradient.a, gradient.b, gradient.c)
