"""A page as the rules see it: as written and as drawn."""
from collections.abc import Iterator
from dataclasses import dataclass
from functools import cached_property
from typing import NamedTuple

from ..canvas import Canvas
from ..drawing.draw import UNSEEN, Drawing
from ..drawing.geometry import Box, box_around
from ..drawing.text_layout import lines_of
from ..svg.color import Color, parse_color
from ..svg.document import Document, Element, Placed, local_name

CAPITAL = 0.72
"""The height of capital letters in font sizes. What reaches beyond them and below the line is too little to count."""


class SeenLine(NamedTuple):
    """A line of text and the box of its letters on the page, turned and scaled with them."""

    element: Element
    text: str
    box: Box
    color: Color | None
    """Of its first letters, if they have a plain one."""


@dataclass(frozen=True)
class CheckedPage:
    name: str
    document: Document
    """The page as written. Its measures are those of the page's own viewBox."""
    drawing: Drawing
    """The page as it is drawn on a slide."""
    canvas: Canvas

    @cached_property
    def box(self) -> Box:
        _, _, width, height = self.document.view_box
        return Box(0, 0, width, height)

    @property
    def slide(self) -> Box:
        return Box(0, 0, self.canvas.width, self.canvas.height)

    @cached_property
    def placed(self) -> list[Placed]:
        return list(self.document.placed())

    @cached_property
    def shown(self) -> dict[Element, Placed]:
        """What is part of the picture, without definitions and hidden things. A nested `svg` counts as one thing."""
        left_out: set[Element] = set()
        shown = {}
        for placed in self.placed:
            element, style = placed.element, placed.style
            parent = element.getparent()
            in_window = parent is not None and parent is not self.document.root and local_name(parent) == "svg"
            is_seen = style.displayed and style.visible and style.share("opacity") > 0
            if parent in left_out or in_window or local_name(element) in UNSEEN or not is_seen:
                left_out.add(element)
            else:
                shown[element] = placed
        return shown

    @cached_property
    def modules(self) -> list[Element]:
        """The groups of the root that hold something to be seen: the parts that people move and edit as one."""
        root = self.document.root
        groups = (element for element in self.shown if element.getparent() is root and local_name(element) == "g")
        return [group for group in groups if any(child in self.shown for child in group)]

    @cached_property
    def lines(self) -> list[SeenLine]:
        """All level lines of text. Where text on a curve or from top to bottom ends is beyond a safe guess."""
        return [line for placed in self.shown.values() if _is_level_text(placed) for line in self._lines(placed)]

    def _lines(self, placed: Placed) -> Iterator[SeenLine]:
        for line in lines_of(self.document, placed.element, placed.style):
            letters = Box(line.left, line.y - CAPITAL * line.size, line.width, CAPITAL * line.size)
            box = box_around(placed.matrix.apply(*corner) for corner in letters.corners)
            color = parse_color(line.pieces[0].style.get("fill", "black"))
            yield SeenLine(placed.element, "".join(piece.text for piece in line.pieces), box, color)


def _is_level_text(placed: Placed) -> bool:
    element, style, _ = placed
    is_level = style.get("writing-mode", "horizontal-tb").startswith(("h", "lr"))
    return local_name(element) == "text" and is_level and next(element.iter("{*}textPath"), None) is None
