"""Speaker notes, with the master that they need."""
from ..fonts import language
from .master import PARTS
from .package import Package
from .relations import Relations
from .shape_xml import EMPTY_TREE
from .theme import color_map
from .xml import HEADER, NAMESPACES, escaped

WHITE_GROUND = '<p:bg><p:bgPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>'
PICTURE_PLACE = '<a:xfrm><a:off x="685800" y="685800"/><a:ext cx="5486400" cy="3429000"/></a:xfrm>'
TEXT_PLACE = '<a:xfrm><a:off x="685800" y="4343400"/><a:ext cx="5486400" cy="4114800"/></a:xfrm>'


MASTER_TYPE, NOTES_TYPE = f"{PARTS}.notesMaster+xml", f"{PARTS}.notesSlide+xml"


def add_notes_master(package: Package) -> None:
    relations = Relations()
    relations.to("theme", "../theme/theme2.xml")
    package.add("ppt/notesMasters/notesMaster1.xml", MASTER_TYPE, notes_master_xml(), relations)


def notes_master_xml() -> str:
    return (
        f"{HEADER}<p:notesMaster {NAMESPACES}><p:cSld>{WHITE_GROUND}{_holders('', PICTURE_PLACE, TEXT_PLACE)}</p:cSld>"
        f"<p:clrMap {color_map(dark=False)}/></p:notesMaster>"
    )


def add_notes(package: Package, number: int, text: str) -> None:
    """The notes of one slide, a paragraph for each line."""
    relations = Relations()
    relations.to("notesMaster", "../notesMasters/notesMaster1.xml")
    relations.to("slide", f"../slides/slide{number}.xml")
    package.add(f"ppt/notesSlides/notesSlide{number}.xml", NOTES_TYPE, notes_xml(text), relations)


def notes_xml(text: str) -> str:
    return (
        f"{HEADER}<p:notes {NAMESPACES}><p:cSld>{_holders(text)}</p:cSld><p:clrMapOvr><a:masterClrMapping/>"
        "</p:clrMapOvr></p:notes>"
    )


def _holders(text: str, picture_place: str = "", text_place: str = "") -> str:
    shape = '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>' if text_place else ""
    lines = "".join(
        f'<a:p><a:r><a:rPr lang="{language(line)}"/><a:t>{escaped(line)}</a:t></a:r></a:p>' if line else "<a:p/>"
        for line in text.splitlines() or [""]
    )
    return (
        f'<p:spTree>{EMPTY_TREE}<p:sp><p:nvSpPr><p:cNvPr id="2" name="Slide Image"/><p:cNvSpPr>'
        '<a:spLocks noGrp="1" noRot="1"'
        f' noChangeAspect="1"/></p:cNvSpPr><p:nvPr><p:ph type="sldImg"/></p:nvPr></p:nvSpPr><p:spPr>{picture_place}'
        f"{shape}</p:spPr></p:sp>"
        '<p:sp><p:nvSpPr><p:cNvPr id="3" name="Notes"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr>'
        '<p:ph type="body" idx="1"/>'
        f"</p:nvPr></p:nvSpPr><p:spPr>{text_place}{shape}</p:spPr><p:txBody><a:bodyPr/><a:lstStyle/>{lines}</p:txBody>"
        "</p:sp></p:spTree>"
    )
