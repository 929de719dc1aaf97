"""One SVG page, read safely: no document types, no entities, nothing fetched, bounded in size and depth."""
import re
from collections.abc import Iterator
from typing import NamedTuple

from lxml import etree
from lxml.etree import _Element as Element

from ..safe_xml import UnsafeXml, parse_xml
from .length import length, numbers
from .matrix import IDENTITY, Matrix, parse_transform, translation
from .style import PRESENTATION, ROOT_STYLE, Style
from .stylesheet import Stylesheet, local_name, parse_declarations
from .unreadable import UnreadablePage

NAMESPACE = "http://www.w3.org/2000/svg"
LINKS = ("http://", "https://", "mailto:")
XLINK_HREF = "{http://www.w3.org/1999/xlink}href"
MAX_BYTES = 10 << 20
MAX_ELEMENTS = 100_000

_reference = re.compile(r"""\s*url\(\s*["']?#([^"')]+)["']?\s*\)""")


class Placed(NamedTuple):
    """An element with the style and the transform to page coordinates that hold for it."""

    element: Element
    style: Style
    matrix: Matrix


def parse(data: bytes) -> Element:
    """The root of an SVG document, without comments and processing instructions."""
    if len(data) > MAX_BYTES:
        raise UnreadablePage(f"the page is larger than {MAX_BYTES >> 20} MiB")
    try:
        root = parse_xml(data)
    except UnsafeXml as error:
        raise UnreadablePage(str(error)) from error.__cause__
    if root.tag != f"{{{NAMESPACE}}}svg":
        raise UnreadablePage(f'the root must be an svg element with xmlns="{NAMESPACE}"')
    return root


class Document:
    """A page's elements with their ids and style rules."""

    def __init__(self, data: bytes) -> None:
        self.root = parse(data)
        self.elements = list(self.root.iter(etree.Element))
        if len(self.elements) > MAX_ELEMENTS:
            raise UnreadablePage(f"the page has more than {MAX_ELEMENTS} elements")
        self.by_id: dict[str, Element] = {}
        for element in self.elements:
            self.by_id.setdefault(element.get("id", ""), element)
        self.by_id.pop("", None)
        self._stylesheet = Stylesheet("".join(e.itertext()) for e in self.root.iter(f"{{{NAMESPACE}}}style"))

    @property
    def view_box(self) -> tuple[float, float, float, float]:
        """The part of the plane that the page shows: x, y, width, height."""
        return view_box(self.root) or (
            0.0,
            0.0,
            length(self.root.get("width")) or 1280.0,
            length(self.root.get("height")) or 720.0,
        )

    def style(self, element: Element, parent: Style = ROOT_STYLE) -> Style:
        declared = {name: value for name, value in element.attrib.items() if name in PRESENTATION}
        if self._stylesheet or "style" in element.attrib:
            normal, urgent = self._stylesheet.declarations(element)
            inline, urgent_inline = parse_declarations(element.get("style"))
            declared |= normal | inline | urgent | urgent_inline
        return parent.child(declared)

    def referenced(self, value: str | None, *kinds: str) -> Element | None:
        """The element behind `url(#id)`. Browsers pass over one that isn't of the `kinds` that can stand there."""
        match = _reference.match(value) if value else None
        found = self.by_id.get(match[1]) if match else None
        return found if found is None or not kinds or local_name(found) in kinds else None

    def linked(self, element: Element) -> Element | None:
        """The element of this page that `href` names."""
        target = href(element)
        return self.by_id.get(target[1:]) if target.startswith("#") else None

    def placed(self) -> Iterator[Placed]:
        """Every element of the tree in document order, as written: without following `use`."""
        x, y, _, _ = self.view_box
        stack = [Placed(self.root, self.style(self.root), translation(-x, -y))]
        while stack:
            here = stack.pop()
            yield here
            for child in here.element.iterchildren(etree.Element, reversed=True):
                style = self.style(child, here.style)
                stack.append(Placed(child, style, here.matrix @ transform(child, style)))


def transform(element: Element, style: Style) -> Matrix:
    """An element's own transform."""
    written = style.get("transform")
    if not written or written == "none":
        return IDENTITY
    matrix = parse_transform(written, style.font_size)
    origin = numbers(style.get("transform-origin"))
    if len(origin) >= 2 and "%" not in style.get("transform-origin", ""):
        matrix = translation(*origin[:2]) @ matrix @ translation(-origin[0], -origin[1])
    return matrix


def view_box(element: Element) -> tuple[float, float, float, float] | None:
    box = numbers(element.get("viewBox"))
    return tuple(box) if len(box) == 4 and box[2] > 0 and box[3] > 0 else None


def href(element: Element) -> str:
    return (element.get("href") or element.get(XLINK_HREF) or "").strip()


def web_address(element: Element) -> str:
    """Where a click on an element leads; nothing when that is no address that a slide may open."""
    address = href(element)
    return address if address.lower().startswith(LINKS) else ""


__all__ = [
    "Document",
    "Element",
    "Placed",
    "UnreadablePage",
    "href",
    "local_name",
    "parse",
    "transform",
    "view_box",
    "web_address",
]
