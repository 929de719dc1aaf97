"""The deck's one master and its layouts."""
from collections.abc import Mapping
from types import MappingProxyType

from .layout import Layouts
from .package import OFFICE, Package
from .placeholder import BODY, CONTENT, FOOTERS, NAMES, SUBTITLE, TITLE, TITLES, Holder
from .relations import Relations
from .shape_xml import EMPTY_TREE, frame_xml
from .text_xml import ALIGN, PAGE_NUMBER, TextWriter
from .theme import Theme, color_map
from .xml import HEADER, NAMESPACES

PARTS = f"{OFFICE}.presentationml"
PROMPTS = {
    TITLE: "Click to edit the title",
    SUBTITLE: "Click to edit the subtitle",
    "pic": "Click the icon to add a picture",
}
LEVELS = ("First level", "Second level", "Third level", "Fourth level", "Fifth level")
MASTER_INDEX = {"dt": 2, "ftr": 3, "sldNum": 4}
SMALL = (
    '<a:lvl1pPr marL="0" indent="0" algn="{}"><a:buNone/><a:defRPr sz="1000"><a:solidFill><a:schemeClr val="tx1"/>'
    "</a:solidFill></a:defRPr></a:lvl1pPr>"
)
FOOTER_ALIGN = {"dt": "l", "ftr": "ctr", "sldNum": "r"}


def add_master(package: Package, layouts: Layouts, theme: Theme) -> None:
    relations = Relations()
    ids = "".join(
        f'<p:sldLayoutId id="{2147483648 + number}"'
        f' r:id="{relations.to("slideLayout", f"../slideLayouts/slideLayout{number}.xml")}"/>'
        for number in range(1, len(layouts.all) + 1)
    )
    relations.to("theme", "../theme/theme1.xml")
    writer = _HolderWriter(package, theme, relations)
    lent = {holder.kind: holder for holder in layouts.master if holder.look}
    holders = [
        holder._replace(
            kind=BODY if holder.kind == CONTENT else holder.kind,
            index=MASTER_INDEX.get(holder.kind, holder.index),
            # People change titles and lists in the styles of the master, which lend them to all layouts.
            look=holder.look if holder.kind in FOOTERS else None,
        )
        for holder in layouts.master
    ]
    package.add(
        "ppt/slideMasters/slideMaster1.xml",
        f"{PARTS}.slideMaster+xml",
        f'{HEADER}<p:sldMaster {NAMESPACES}><p:cSld><p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill>'
        f"<a:effectLst/></p:bgPr></p:bg><p:spTree>{EMPTY_TREE}{writer.all(holders)}</p:spTree></p:cSld>"
        f"<p:clrMap {color_map(theme.palette.dark)}/><p:sldLayoutIdLst>{ids}</p:sldLayoutIdLst>"
        f"<p:txStyles><p:titleStyle>{_level(1, 3200, 'mj', look=writer.look(lent.get(TITLE)))}"
        f"</p:titleStyle><p:bodyStyle>{_level(1, 2000, 'mn', bullet=True, look=writer.look(lent.get(CONTENT)))}"
        f"{''.join(_level(i, 2000 - 200 * min(i - 1, 4), 'mn', bullet=True) for i in range(2, 6))}</p:bodyStyle>"
        f"<p:otherStyle>{_level(1, 1800, 'mn')}</p:otherStyle></p:txStyles></p:sldMaster>",
        relations,
    )
    for number, layout in enumerate(layouts.all, 1):
        relations = Relations()
        relations.to("slideMaster", "../slideMasters/slideMaster1.xml")
        writer = _HolderWriter(package, theme, relations, lent)
        kind = f' type="{layout.kind}"' if layout.kind else ""
        package.add(
            f"ppt/slideLayouts/slideLayout{number}.xml",
            f"{PARTS}.slideLayout+xml",
            f'{HEADER}<p:sldLayout {NAMESPACES}{kind} preserve="1"><p:cSld name="{layout.name}">'
            f"<p:spTree>{EMPTY_TREE}{writer.all(layout.holders)}</p:spTree></p:cSld>"
            "<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sldLayout>",
            relations,
        )


class _HolderWriter:
    """Writes placeholders as layouts have them: with a prompt, and with the look of the text that they ask for."""

    def __init__(
        self, package: Package, theme: Theme, relations: Relations, lent: Mapping[str, Holder] = MappingProxyType({})
    ) -> None:
        """`lent` are those of the master, by kind: what they have in common with them, they take from there."""

        def embed(data: bytes, extension: str) -> str:
            return relations.to("image", f"../media/{package.add_picture(data, extension)}")

        self._text, self._lent = TextWriter(theme, relations, embed), lent

    def all(self, holders) -> str:
        return "".join(self._holder(number, holder) for number, holder in enumerate(holders, 2))

    def _holder(self, number: int, holder: Holder) -> str:
        anchor = "ctr" if holder.kind in FOOTERS else "t"
        return (
            f'<p:sp><p:nvSpPr><p:cNvPr id="{number}" name="{NAMES[holder.kind]} {number - 1}"/><p:cNvSpPr>'
            f'<a:spLocks noGrp="1"/></p:cNvSpPr><p:nvPr>{holder.xml}</p:nvPr></p:nvSpPr>'
            f'<p:spPr>{frame_xml(holder.frame)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>'
            f'<p:txBody><a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0" anchor="{anchor}"><a:normAutofit/></a:bodyPr>'
            f"<a:lstStyle>{self._style(holder)}</a:lstStyle>{_prompt(holder)}</p:txBody></p:sp>"
        )

    def _style(self, holder: Holder) -> str:
        is_footer = holder.kind in FOOTERS
        lent = self._lent.get(TITLE if holder.kind in TITLES else holder.kind if is_footer else CONTENT)
        if not holder.look and is_footer:
            return SMALL.format(FOOTER_ALIGN[holder.kind])
        if holder.kind != SUBTITLE and holder.look in (None, lent and lent.look):
            return ""
        indent, bullet = ("", "") if holder.has_bullets else (' marL="0" indent="0"', "<a:buNone/>")
        align, font = self.look(holder, lent) or ("", "")
        return f"<a:lvl1pPr{indent}{align}>{bullet}{font}</a:lvl1pPr>"

    def look(self, holder: Holder | None, lent: Holder | None = None) -> tuple[str, str] | None:
        """The alignment of a first paragraph, and its font as far as that isn't lent already."""
        if not holder or not holder.look:
            return None
        known = lent.look.run if lent and lent.look else None
        font = self._text.properties("defRPr", holder.look.run, holder.frame, known, holder.kind in TITLES)
        return f' algn="{ALIGN.get(holder.look.align, "l")}"', font


def _prompt(holder: Holder) -> str:
    if holder.kind == "sldNum":
        return f'<a:p><a:fld id="{PAGE_NUMBER}" type="slidenum"><a:rPr lang="en-US"/><a:t>‹#›</a:t></a:fld></a:p>'
    if holder.kind in FOOTERS:
        return '<a:p><a:endParaRPr lang="en-US"/></a:p>'
    if holder.kind in (BODY, CONTENT):
        return "".join(
            f'<a:p><a:pPr lvl="{level}"/><a:r><a:rPr lang="en-US"/><a:t>{text}</a:t></a:r></a:p>'
            for level, text in enumerate(LEVELS)
        )
    prompt = PROMPTS.get(TITLE if holder.kind in TITLES else holder.kind, "")
    return f'<a:p><a:r><a:rPr lang="en-US"/><a:t>{prompt}</a:t></a:r></a:p>' if prompt else "<a:p/>"


def default_text_style() -> str:
    """What people get who draw a text box of their own."""
    levels = "".join(_level(number, 1800, "mn", margin=457200 * (number - 1)) for number in range(1, 10))
    return f'<p:defaultTextStyle><a:defPPr><a:defRPr lang="en-US"/></a:defPPr>{levels}</p:defaultTextStyle>'


def _level(
    number: int, size: int, font: str, bullet: bool = False, margin: int = 0, look: tuple[str, str] | None = None
) -> str:
    align, run = look or (
        ' algn="l"',
        f'<a:defRPr sz="{size}"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill>'
        f'<a:latin typeface="+{font}-lt"/><a:ea typeface="+{font}-ea"/><a:cs typeface="+{font}-cs"/></a:defRPr>',
    )
    indent = f'marL="{228600 * (2 * number - 1)}" indent="-228600"' if bullet else f'marL="{margin}" indent="0"'
    mark = '<a:buFont typeface="Arial"/><a:buChar char="&#8226;"/>' if bullet else "<a:buNone/>"
    return (
        f'<a:lvl{number}pPr {indent}{align} defTabSz="914400" rtl="0" eaLnBrk="1" latinLnBrk="0" hangingPunct="0">'
        f"{mark}{run}</a:lvl{number}pPr>"
    )
