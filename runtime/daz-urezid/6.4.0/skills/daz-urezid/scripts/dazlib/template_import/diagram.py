"""The shapes in which an office program has drawn a diagram."""
from collections.abc import Iterator

from lxml.etree import _Element as Element

from ..reading.names import DRAWN_DIAGRAM, NAMES, name
from ..reading.package import Package


def diagram_shapes(package: Package, part: str, frame: Element) -> Iterator[Element]:
    """From a frame on the sheet `part`. Some programs store no drawing."""
    relations = package.relations(part)
    for reference in frame.iter(name("dgm:relIds")):
        data = relations.get(reference.get(name("r:dm"), ""))
        if data and not data.is_external and package.find(data.target):
            drawn = package.xml(data.target).xpath("string(//dsp:dataModelExt/@relId)", namespaces=NAMES)
            drawing = relations.get(drawn)
            if drawing and not drawing.is_external and package.find(drawing.target):
                yield from package.xml(drawing.target).iter(f"{{{DRAWN_DIAGRAM}}}sp")
