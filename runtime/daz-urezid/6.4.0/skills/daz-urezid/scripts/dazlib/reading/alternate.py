"""Content that is there in several forms, of which a program shows the first one that it understands."""
from collections.abc import Iterator

from lxml import etree
from lxml.etree import _Element as Element

from .names import local

ALTERNATES = "{http://schemas.openxmlformats.org/markup-compatibility/2006}AlternateContent"
MICROSOFT = "http://schemas.microsoft.com/office"
UNDERSTOOD = {
    f"{MICROSOFT}/drawing/2010/main",
    f"{MICROSOFT}/drawing/2014/main",
    f"{MICROSOFT}/drawing/2007/8/2/chart",
    f"{MICROSOFT}/drawing/2008/diagram",
    f"{MICROSOFT}/powerpoint/2010/main",
    f"{MICROSOFT}/powerpoint/2012/main",
}
CHARTS_OF_2016 = "/chartex"
INK = "{http://schemas.microsoft.com/office/powerpoint/2010/main}contentPart"
"""Its picture stands in the fallback."""


def children(element: Element) -> Iterator[Element]:
    """The children that count, in their order."""
    for child in element.iterchildren(etree.Element):
        if child.tag == ALTERNATES:
            chosen = _chosen(child)
            if chosen is not None:
                yield from children(chosen)
        else:
            yield child


def child(element: Element | None, *path: str) -> Element | None:
    """What lies at the end of a path of full names."""
    for step in path:
        if element is None:
            return None
        element = next((found for found in children(element) if found.tag == step), None)
    return element


def part_of(element: Element | None, kind: str) -> Element | None:
    """A child by its bare name, since diagrams and drawings within slides use other full names."""
    return next((part for part in children(element) if local(part) == kind), None) if element is not None else None


def descendants(element: Element, tag: str) -> Iterator[Element]:
    """Everything of a name below an element. What lies within such a thing isn't looked at."""
    for found in children(element):
        if found.tag == tag:
            yield found
        else:
            yield from descendants(found, tag)


def _chosen(alternates: Element) -> Element | None:
    for form in alternates.iterchildren(etree.Element):
        if form.tag.endswith("}Fallback") or _is_understood(form):
            return form
    return None


def _is_understood(choice: Element) -> bool:
    needed = [choice.nsmap.get(prefix, "") for prefix in choice.get("Requires", "?").split()]
    known = all(uri in UNDERSTOOD or uri.startswith(MICROSOFT) and uri.endswith(CHARTS_OF_2016) for uri in needed)
    return known and next(choice.iterchildren(INK), None) is None
