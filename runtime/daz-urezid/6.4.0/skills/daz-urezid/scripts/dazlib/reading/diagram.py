"""The words of a diagram that an office program arranges by itself.

Programs store them in the diagram's data, in its drawing, or in both.
"""
from collections.abc import Iterator

from lxml.etree import _Element as Element

from .names import DIAGRAM, DRAWN_DIAGRAM, NAMES, name, whole
from .package import Package
from .text import Formats, TextBody, text_body

SHOWN = ("node", "asst")
DRAWING = "diagramDrawing"


def diagram_bodies(package: Package, part: str, frame: Element, formats: Formats) -> list[TextBody]:
    """From the `dgm:relIds` in a frame of the slide `part`."""
    relations = package.relations(part)
    found = relations.get(frame.get(name("r:dm"), ""))
    if not found or found.is_external:
        return []
    data = package.xml(found.target)
    drawn = data.xpath("string(//dsp:dataModelExt/@relId)", namespaces=NAMES)
    texts = [text_body(text, formats) for text in _points(data)]
    if not any(text.text.strip() for text in texts) and drawn in relations:
        drawing = package.xml(relations[drawn].target)
        texts = [text_body(text, formats) for text in drawing.iter(f"{{{DRAWN_DIAGRAM}}}txBody")]
    return [text for text in texts if text.text.strip()]


def _points(data: Element) -> Iterator[Element]:
    """The texts of the points, each followed by those that hang on it."""
    points = {point.get("modelId"): point for point in data.iterfind(f"{{{DIAGRAM}}}ptLst/{{{DIAGRAM}}}pt")}
    below: dict[str | None, list[tuple[int, str | None]]] = {}
    for line in data.iterfind(f"{{{DIAGRAM}}}cxnLst/{{{DIAGRAM}}}cxn"):
        if line.get("type", "parOf") == "parOf":
            below.setdefault(line.get("srcId"), []).append((whole(line.get("srcOrd")), line.get("destId")))
    roots = [key for key, point in points.items() if point.get("type") == "doc"]
    waiting, seen = [*reversed(list(points)), *roots], set()
    while waiting:
        key = waiting.pop()
        if key in seen or key not in points:
            continue
        seen.add(key)
        waiting += [under for _, under in sorted(below.get(key, []), reverse=True)]
        if points[key].get("type", "node") in SHOWN and _is_written(points[key]):
            yield from points[key].iterchildren(f"{{{DIAGRAM}}}t")


def _is_written(point: Element) -> bool:
    """Whether somebody has written here. Else the program shows a hint such as "[Text]"."""
    return not point.xpath("dgm:prSet[@phldr='1' or @phldr='true']", namespaces=NAMES)
