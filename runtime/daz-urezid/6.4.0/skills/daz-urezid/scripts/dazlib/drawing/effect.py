"""SVG filters as the effects of office programs."""
import re
from collections.abc import Sequence

from ..svg.color import BLACK, Color, parse_color
from ..svg.document import Document, Element, local_name
from ..svg.length import length, numbers
from ..svg.matrix import Matrix
from ..svg.style import Style
from .gradient import middle_color
from .items import Blur, Effect, Glow, Shadow

_css_shadow = re.compile(r"drop-shadow\(((?:[^()]|\([^()]*\))*)\)", re.I)
_css_blur = re.compile(r"blur\(([^()]*)\)", re.I)
PLAIN = {"feMerge", "feMergeNode", "feComposite", "feBlend", "feFuncR", "feFuncG", "feFuncB", "feFuncA"}
KNOWN = PLAIN | {"feDropShadow", "feGaussianBlur", "feOffset", "feFlood", "feColorMatrix", "feComponentTransfer"}


def effects(document: Document, style: Style, matrix: Matrix) -> tuple[tuple[Effect, ...], bool]:
    """The effects of an element's `filter`, and whether they show all of it."""
    written = style.get("filter")
    if not written or written == "none":
        return (), True
    element = document.referenced(written, "filter")
    if element is None:
        return _css_effects(written, matrix)
    steps = [step for step in element.iter("{*}*") if step is not element]
    names = {local_name(step) for step in steps}
    return tuple(_filter_effects(document, steps, style, matrix)), names <= KNOWN


def _css_effects(written: str, matrix: Matrix) -> tuple[tuple[Effect, ...], bool]:
    found: list[Effect] = []
    for shadow in _css_shadow.findall(written):
        words = re.findall(r"[^\s(]+(?:\([^)]*\))?", shadow)
        color = next((color for word in words if (color := parse_color(word))), BLACK)
        sizes = [size for word in words if (size := length(word)) is not None]
        if len(sizes) >= 2:
            found.append(_shadow(color, sizes[0], sizes[1], sizes[2] if len(sizes) > 2 else 0.0, matrix))
    for blur in _css_blur.findall(written):
        found.append(Blur(max(0.0, length(blur) or 0.0) * matrix.scale))
    return tuple(found), bool(found)


def _filter_effects(document: Document, steps: Sequence[Element], style: Style, matrix: Matrix) -> list[Effect]:
    found: list[Effect] = []
    for step in steps:
        if local_name(step) == "feDropShadow":
            own = document.style(step, style)
            color = own.color("flood-color").faded(own.share("flood-opacity"))
            blur = _blur(step, 2.0)
            dx, dy = (length(step.get(name, "2")) or 0.0 for name in ("dx", "dy"))
            found.append(_shadow(color, dx, dy, blur, matrix))
    blurs = [step for step in steps if local_name(step) == "feGaussianBlur"]
    if found or not blurs:
        return found
    blur = max(_blur(step, 0.0) for step in blurs)
    if not any(_uses_source(step) for step in steps if step not in blurs):
        # Nothing sharp is laid over the blurred picture.
        return [Blur(blur * matrix.scale)]
    offset = next((step for step in steps if local_name(step) == "feOffset"), None)
    dx, dy = (length(offset.get(name)) or 0.0 for name in ("dx", "dy")) if offset is not None else (0.0, 0.0)
    color = _shadow_color(document, steps, style)
    if not dx and not dy:
        return [Glow(color.faded(0.6), blur * 2 * matrix.scale)]
    return [_shadow(color, dx, dy, blur, matrix)]


def _uses_source(step: Element) -> bool:
    return "SourceGraphic" in (step.get("in"), step.get("in2"))


def _blur(step: Element, default: float) -> float:
    return max(0.0, *(numbers(step.get("stdDeviation")) or [default]))


def _shadow_color(document: Document, steps: Sequence[Element], style: Style) -> Color:
    """The colour that the steps give to the blurred outline: a flood, a matrix or a weaker alpha."""
    from_source = any(
        local_name(s) == "feGaussianBlur" and s.get("in", "SourceGraphic") == "SourceGraphic" for s in steps
    )
    color = _seen_color(document, style) if from_source else BLACK
    for step in steps:
        match local_name(step):
            case "feFlood":
                own = document.style(step, style)
                color = own.color("flood-color").faded(own.share("flood-opacity"))
            case "feColorMatrix" if len(values := numbers(step.get("values"))) == 20:
                tint = (round(255 * min(1.0, max(0.0, values[row * 5 + 4]))) for row in range(3))
                color = Color("%02X%02X%02X" % tuple(tint), min(1.0, max(0.0, values[18])))
            case "feFuncA":
                color = color.faded(min(1.0, max(0.0, length(step.get("slope")) or 1.0)))
    return color


def _seen_color(document: Document, style: Style) -> Color:
    """That of a shape's fill, or of its outline if it has no fill."""
    name = "stroke" if style.get("fill") == "none" else "fill"
    gradient = document.referenced(style.get(name), "linearGradient", "radialGradient")
    return gradient is not None and middle_color(document, gradient) or style.color(name)


def _shadow(color: Color, dx: float, dy: float, blur: float, matrix: Matrix) -> Shadow:
    """Filters work in the element's own coordinates: a turned card throws a turned shadow."""
    return Shadow(color, matrix.a * dx + matrix.c * dy, matrix.b * dx + matrix.d * dy, blur * matrix.scale)
