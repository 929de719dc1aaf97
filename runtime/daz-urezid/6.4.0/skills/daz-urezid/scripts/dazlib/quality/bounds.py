"""The boxes that a page declares for its parts, by which the slide editor moves them and wraps their text."""
import math
from collections.abc import Iterator

from ..drawing.geometry import Box, union
from ..drawing.items import Native, TextBox, leaves
from ..issue import Issue
from ..svg.document import Element
from .page import CheckedPage
from .plain_number import box_of
from .wording import named

BOUNDS = "data-pptx-bounds"
SLACK = 8.0


def declares_bounds(page: CheckedPage) -> Iterator[Issue]:
    modules = set(page.modules)
    faulty = [element for element in page.document.elements
              if (element.get(BOUNDS) or element in modules) and not _inside_canvas(element.get(BOUNDS), page.box)]
    contents = _contents(page) if faulty else {}
    for element in faulty:
        written, content = element.get(BOUNDS), contents.get(element)
        better = f'"{_written(content)}" (x y width height)' if content else '"x y width height"'
        instead = f', not "{written[:80]}"' if written else ""
        yield Issue(f"{named(element)} needs {BOUNDS} inside the canvas: {better}{instead}", "layout", blocking=True)


def _inside_canvas(written: str | None, canvas: Box) -> bool:
    """The application applies the same test without any slack, so this one has none either."""
    if not (numbers := box_of(written or "")):
        return False
    x, y, width, height = numbers
    return x >= 0 and y >= 0 and x + width <= canvas.width and y + height <= canvas.height


def covers_content(page: CheckedPage) -> Iterator[Issue]:
    for module, content in _contents(page).items():
        declared = box_of(module.get(BOUNDS, ""))
        if declared and not Box(*declared).contains(content, SLACK):
            yield Issue(f'{BOUNDS} of {named(module)} do not cover its content: "{_written(content)}" would', "layout")


def _contents(page: CheckedPage) -> dict[Element, Box]:
    """Where the things of each named module are seen. A native table or chart counts by its texts."""
    if page.box != page.slide:
        return {}
    modules = {name: module for module in reversed(page.modules) if (name := module.get("id"))}
    boxes: dict[Element, list[Box]] = {module: [] for module in modules.values()}
    for item in page.drawing.items:
        if (module := modules.pop(item.label.name, None)) is not None:
            boxes[module] += (part.bounds for part in leaves([item]) if not isinstance(part, (TextBox, Native)))
    for line in page.lines:
        module = _beneath_root(line.element, page.document.root)
        if module in boxes:
            boxes[module].append(line.box)
    # What runs off the page isn't seen, and the bounds couldn't follow it there.
    seen = ((module, content.overlap(page.box)) for module in boxes if (content := union(boxes[module])))
    return {module: content for module, content in seen if content}


def _beneath_root(element: Element, root: Element) -> Element:
    while (parent := element.getparent()) is not None and parent is not root:
        element = parent
    return element


def _written(box: Box) -> str:
    x, y = math.floor(box.x), math.floor(box.y)
    return f"{x} {y} {math.ceil(box.right) - x} {math.ceil(box.bottom) - y}"
