"""The workbook that opens when somebody edits the data of a chart."""
from lxml import etree

from ..pptx.package import ENDINGS
from ..reading.deck import Deck
from ..reading.names import local
from .deck_file import DeckFile, parts_of, remove, written_xml
from .form import kind_of, relations_namespace

BEHIND = ("printSettings", "userShapes", "extLst")
"""What the format wants after the reference to the workbook."""


def own_workbook(source: Deck, target: DeckFile, chart: str) -> str:
    """The part that holds the data of this chart alone.

    Charts pasted from Excel mostly leave their data in its file, and old ones have them in an older format. With new
    data they get a workbook in the deck, or the link would bring the old ones back.
    """
    books = (part for part in parts_of(target.relations(chart), "package") if part.lower().endswith(".xlsx"))
    found = next(filter(target.has, books), None)
    return target.own(chart, found) if found else _new_workbook(source, target, chart)


def _new_workbook(source: Deck, target: DeckFile, chart: str) -> str:
    for kind in ("package", "oleObject"):
        target.forget(chart, kind)
    book = target.add("ppt/embeddings/workbook1.xlsx", b"", ENDINGS["xlsx"])
    key = target.relate(chart, kind_of(source, "package"), book)
    root = target.xml(chart)
    remove(root.iterfind("{*}externalData"))
    namespace, relations = etree.QName(root).namespace, relations_namespace(source)
    reference = etree.Element(f"{{{namespace}}}externalData", {f"{{{relations}}}id": key}, nsmap={"r": relations})
    etree.SubElement(reference, f"{{{namespace}}}autoUpdate", val="0")
    root.insert(sum(local(part) not in BEHIND for part in root), reference)
    target.write(chart, written_xml(root))
    target.forget_unused_links(chart)
    return book
