"""Things on a slide are moved and edited in groups, each with a name."""
from collections.abc import Iterator

from ..drawing.geometry import Box, frame
from ..drawing.outline import basic_shape
from ..drawing.picture import image_box
from ..issue import Issue
from ..svg.document import Placed, local_name
from .page import CheckedPage
from .wording import and_others, named

SMALL = 0.5
"""A shape that is longer than this share of the canvas belongs to the background, such as a band or a side panel."""
EDGE_TO_EDGE = 0.99
"""The same for a picture."""


def names_modules(page: CheckedPage) -> Iterator[Issue]:
    nameless = [str(number) for number, module in enumerate(page.modules, 1) if not module.get("id")]
    if nameless:
        yield Issue(f"top-level visible <g> number {', '.join(nameless[:50])} has no id", "grouping", blocking=True)


def groups_things(page: CheckedPage) -> Iterator[Issue]:
    root = page.document.root
    loose = [named(element) for element, placed in page.shown.items()
             if element.getparent() is root and _is_loose(placed, page.box)]
    if loose:
        yield Issue(f"ungrouped top-level {and_others(loose)}: put them into a <g> with id and data-pptx-bounds",
                    "grouping")


def _is_loose(placed: Placed, canvas: Box) -> bool:
    """Whether it is a thing of its own. What lies behind the whole page needs no group."""
    element, style, matrix = placed
    kind = local_name(element)
    if kind == "text":
        return True
    if kind == "image":
        box, longest = image_box(style, canvas, (1.0, 1.0)), EDGE_TO_EDGE
    elif shape := basic_shape(element, style, canvas):
        box, longest = shape.box, SMALL
    else:
        return False
    bounds = frame(box, matrix).bounds
    return max(bounds.width / canvas.width, bounds.height / canvas.height) < longest


def filters_no_groups(page: CheckedPage) -> Iterator[Issue]:
    for element, style, _ in page.placed:
        if local_name(element) == "g" and style.get("filter", "none") != "none":
            yield Issue(f"filter on {named(element)} is not supported; put it on a rect, circle, image, path or text",
                        "filter", blocking=True)
