"""Names of word processing, and which elements count."""
from collections.abc import Iterator
from functools import cache

from lxml import etree
from lxml.etree import _Element as Element

from ...reading.alternate import ALTERNATES

WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main"
RELATION = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}"
NAMES = {
    "w": WORD,
    "a": "http://schemas.openxmlformats.org/drawingml/2006/main",
    "c": "http://schemas.openxmlformats.org/drawingml/2006/chart",
    "dgm": "http://schemas.openxmlformats.org/drawingml/2006/diagram",
    "m": "http://schemas.openxmlformats.org/officeDocument/2006/math",
    "v": "urn:schemas-microsoft-com:vml",
    "wp": "http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing",
}
DRAWINGS = tuple(
    f"http://schemas.microsoft.com/office/word/2010/wordprocessing{kind}" for kind in ("Shape", "Group", "Canvas")
)
"""The newer forms of drawings, which hold the same texts as the older ones beside them."""
TRANSPARENT = {
    f"{{{WORD}}}{name}"
    for name in (
        "ins", "moveTo", "smartTag", "customXml", "hyperlink", "fldSimple", "dir", "bdo", "sdtContent"
    )
}  # fmt: skip
"""Inserted words count like all others, deleted ones don't."""
CONTROL = f"{{{WORD}}}sdt"


@cache
def w(name: str) -> str:
    return f"{{{WORD}}}{name}"


def value(element: Element | None, default: str = "") -> str:
    return default if element is None else element.get(w("val"), default)


def is_on(element: Element | None) -> bool:
    """A switch is on when it is there, unless it says otherwise."""
    return element is not None and value(element, "1") not in ("0", "false", "off")


def whole(text: str | None, default: int = 0) -> int:
    try:
        return int(text) if text else default
    except ValueError:
        return default


def members(element: Element | None) -> Iterator[Element]:
    """What an element holds, without the shells of changes, links and controls."""
    for child in element.iterchildren(etree.Element) if element is not None else ():
        if child.tag == ALTERNATES:
            yield from members(_chosen(child))
        elif child.tag == CONTROL:
            # A hint such as "Click here" isn't anybody's text.
            if not is_on(child.find(f"{w('sdtPr')}/{w('showingPlcHdr')}")):
                yield from members(child.find(w("sdtContent")))
        elif child.tag in TRANSPARENT:
            yield from members(child)
        else:
            yield child


def _chosen(alternates: Element) -> Element | None:
    forms = list(alternates.iterchildren(etree.Element))
    known = [f for f in forms if any(f.nsmap.get(p) in DRAWINGS for p in f.get("Requires", "").split())]
    return next(iter([*known, *(form for form in forms if form.tag.endswith("}Fallback")), *forms]), None)
