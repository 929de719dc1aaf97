"""A written deck, looked at as a person or an office program would."""
import io
import posixpath
import zipfile
from collections.abc import Iterator
from functools import cache

from lxml import etree

from . import HERE

DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main"
DIAGRAM = "http://schemas.openxmlformats.org/drawingml/2006/diagram"
PRESENTATION = "http://schemas.openxmlformats.org/presentationml/2006/main"
CHART = "http://schemas.openxmlformats.org/drawingml/2006/chart"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
NAMES = {"a": DRAWING, "p": PRESENTATION, "c": CHART, "r": RELATIONS}


@cache
def schema(name: str) -> etree.XMLSchema:
    return etree.XMLSchema(etree.parse(str(HERE / "schemas" / name)))


class Deck:
    def __init__(self, data: bytes) -> None:
        self.archive = zipfile.ZipFile(io.BytesIO(data))
        self.names = set(self.archive.namelist())

    def part(self, name: str) -> etree._Element:
        return etree.fromstring(self.archive.read(name))

    def slide(self, number: int = 1) -> etree._Element:
        return self.part(f"ppt/slides/slide{number}.xml")

    def find(self, path: str, slide: int = 1) -> list:
        """What an XPath finds on a slide."""
        return self.slide(slide).xpath(path, namespaces=NAMES)

    def named(self, name: str, slide: int = 1) -> etree._Element:
        """The object that the selection pane shows under a name."""
        return self.find(f"//*[*/p:cNvPr[@name='{name}']]", slide)[0]

    def paragraphs(self, slide: int = 1) -> list[str]:
        """All text, a vertical bar for each line break."""
        return [
            "".join(
                "|" if run.tag.endswith("}br") else "".join(run.xpath("a:t/text()", namespaces=NAMES))
                for run in paragraph
            )
            for paragraph in self.find("//a:p", slide)
        ]

    def faults(self) -> Iterator[str]:
        """What would make PowerPoint offer a repair."""
        types = self.part("[Content_Types].xml")
        typed = {entry.get("PartName") for entry in types} | {entry.get("Extension") for entry in types}
        for name in sorted(self.names - {"[Content_Types].xml"}):
            if f"/{name}" not in typed and name.rsplit(".", 1)[-1] not in typed:
                yield f"{name} has no content type"
            if name.endswith(".rels"):
                yield from self._dangling(name)
            elif name.startswith("ppt/") and name.endswith(".xml"):
                yield from self._invalid(name)

    def _dangling(self, name: str) -> Iterator[str]:
        folder = posixpath.dirname(posixpath.dirname(name))
        for relation in self.part(name):
            target = posixpath.normpath(posixpath.join(folder, relation.get("Target")))
            if relation.get("TargetMode") != "External" and target not in self.names:
                yield f"{name} points to {target}, which is missing"

    def _invalid(self, name: str) -> Iterator[str]:
        root = self.part(name)
        kind = {CHART: "dml-chart.xsd", PRESENTATION: "pml.xsd"}.get(etree.QName(root).namespace, "dml-main.xsd")
        rules = schema(kind)
        if not rules.validate(root):
            yield f"{name}: {rules.error_log[0].message}"
        ids = root.xpath("//p:cNvPr/@id", namespaces=NAMES)
        if len(ids) != len(set(ids)):
            yield f"{name} uses an id twice"
        folder, file = posixpath.split(name)
        relations = f"{folder}/_rels/{file}.rels"
        known = {relation.get("Id") for relation in self.part(relations)} if relations in self.names else set()
        for used in root.xpath("//@r:id | //@r:embed", namespaces=NAMES):
            if used not in known:
                yield f"{name} uses the relationship {used}, which is missing"

    def colors(self, element: etree._Element) -> list[str]:
        """The colours in an element, those of the theme looked up."""
        mapping = self.part("ppt/slideMasters/slideMaster1.xml").find(f"{{{PRESENTATION}}}clrMap").attrib
        slots = {
            slot.tag.split("}")[1]: slot[0].get("val")
            for slot in self.part("ppt/theme/theme1.xml").iter(f"{{{DRAWING}}}clrScheme").__next__()
        }
        return [
            slots[mapping[color.get("val")]] if color.tag.endswith("schemeClr") else color.get("val")
            for color in element.xpath(".//a:srgbClr | .//a:schemeClr", namespaces=NAMES)
        ]

    def fonts(self, run: etree._Element) -> list[str]:
        """The fonts for Latin and Chinese in the properties of a run, those of the theme looked up."""
        theme = self.part("ppt/theme/theme1.xml")
        sides = {"+mj": "majorFont", "+mn": "minorFont"}
        return [
            theme.xpath(f"string(//a:{sides[name[:3]]}/a:{tag}/@typeface)", namespaces=NAMES)
            if (name := run.xpath(f"string(a:{tag}/@typeface)", namespaces=NAMES))[:3] in sides
            else name
            for tag in ("latin", "ea")
        ]
