"""The deck's theme, its one master and the four layouts."""
from typing import NamedTuple

from ..canvas import Canvas
from .package import OFFICE, Package
from .palette import Palette
from .relations import Relations
from .shape_xml import EMPTY_TREE
from .xml import DRAWING, HEADER, NAMESPACES, emu, escaped

PARTS = f"{OFFICE}.presentationml"


class ThemeFonts(NamedTuple):
    latin: str
    east_asian: str


class Layout(NamedTuple):
    name: str
    kind: str
    holders: tuple[tuple[str, str, str, tuple[float, float, float, float]], ...]
    """Placeholders: kind, attributes, prompt, and the box as shares of the slide."""


HEADING = ("title", 'type="title"', "Click to edit the title", (0.05, 0.06, 0.9, 0.14))
BODY = ("body", 'type="body" idx="1"', "Click to edit the text", (0.05, 0.24, 0.9, 0.64))
LAYOUTS = (
    Layout(
        "Title",
        "title",
        (
            ("title", 'type="ctrTitle"', "Click to edit the title", (0.1, 0.28, 0.8, 0.24)),
            ("body", 'type="subTitle" idx="1"', "Click to edit the subtitle", (0.1, 0.56, 0.8, 0.16)),
        ),
    ),
    Layout("Content", "obj", (HEADING, ("body", 'idx="1"', "Click to edit the text", BODY[3]))),
    Layout(
        "Section",
        "secHead",
        (
            ("title", 'type="title"', "Click to edit the title", (0.1, 0.34, 0.8, 0.18)),
            ("body", 'type="body" idx="1"', "Click to edit the text", (0.1, 0.55, 0.8, 0.14)),
        ),
    ),
    Layout("Blank", "blank", ()),
)
BY_ROLE = {
    "cover": "Title",
    "title": "Title",
    "ending": "Title",
    "section": "Section",
    "chapter": "Section",
    "": "Blank",
}
"""Every other role is content."""


def layout_number(role: str) -> int:
    name = BY_ROLE.get(role.strip().lower(), "Content")
    return next(number for number, layout in enumerate(LAYOUTS, 1) if layout.name == name)


def add_theme(package: Package, name: str, palette: Palette, fonts: ThemeFonts) -> None:
    colors = "".join(f'<a:{slot}><a:srgbClr val="{rgb}"/></a:{slot}>' for slot, rgb in palette.colors.items())
    accent = palette.colors["accent1"]
    colors += f'<a:hlink><a:srgbClr val="{accent}"/></a:hlink><a:folHlink><a:srgbClr val="{accent}"/></a:folHlink>'
    font = (
        f'<a:latin typeface="{escaped(fonts.latin)}"/><a:ea typeface="{escaped(fonts.east_asian)}"/><a:cs typeface=""/>'
    )
    fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
    line = f'<a:ln w="9525">{fill}</a:ln>'
    plain = "<a:effectStyle><a:effectLst/></a:effectStyle>"
    package.add(
        f"ppt/theme/{name}.xml",
        f"{OFFICE}.theme+xml",
        f'{HEADER}<a:theme xmlns:a="{DRAWING}" name="Deck"><a:themeElements><a:clrScheme name="Deck">{colors}'
        "</a:clrScheme>"
        f'<a:fontScheme name="Deck"><a:majorFont>{font}</a:majorFont><a:minorFont>{font}</a:minorFont></a:fontScheme>'
        f'<a:fmtScheme name="Deck"><a:fillStyleLst>{fill * 3}</a:fillStyleLst><a:lnStyleLst>{line * 3}</a:lnStyleLst>'
        f"<a:effectStyleLst>{plain * 3}</a:effectStyleLst><a:bgFillStyleLst>{fill * 3}</a:bgFillStyleLst></a:fmtScheme>"
        f"</a:themeElements></a:theme>",
    )


def color_map(dark: bool) -> str:
    ground, text = ("dk", "lt") if dark else ("lt", "dk")
    accents = " ".join(f'accent{i}="accent{i}"' for i in range(1, 7))
    return f'bg1="{ground}1" tx1="{text}1" bg2="{ground}2" tx2="{text}2" {accents} hlink="hlink" folHlink="folHlink"'


def add_master(package: Package, canvas: Canvas, palette: Palette) -> None:
    relations = Relations()
    layouts = "".join(
        f'<p:sldLayoutId id="{2147483648 + number}"'
        f' r:id="{relations.to("slideLayout", f"../slideLayouts/slideLayout{number}.xml")}"/>'
        for number in range(1, len(LAYOUTS) + 1)
    )
    relations.to("theme", "../theme/theme1.xml")
    package.add(
        "ppt/slideMasters/slideMaster1.xml",
        f"{PARTS}.slideMaster+xml",
        f'{HEADER}<p:sldMaster {NAMESPACES}><p:cSld><p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill>'
        "<a:effectLst/>"
        f"</p:bgPr></p:bg><p:spTree>{EMPTY_TREE}{_holders((HEADING, BODY), canvas)}</p:spTree></p:cSld>"
        f"<p:clrMap {color_map(palette.dark)}/><p:sldLayoutIdLst>{layouts}</p:sldLayoutIdLst>"
        f"<p:txStyles><p:titleStyle>{_level(1, 3200, 'mj', bold=True)}</p:titleStyle>"
        f"<p:bodyStyle>{''.join(_level(i, 2000 - 200 * min(i - 1, 4), 'mn', bullet=True) for i in range(1, 6))}"
        "</p:bodyStyle>"
        f"<p:otherStyle>{_level(1, 1800, 'mn')}</p:otherStyle></p:txStyles></p:sldMaster>",
        relations,
    )
    for number, layout in enumerate(LAYOUTS, 1):
        relations = Relations()
        relations.to("slideMaster", "../slideMasters/slideMaster1.xml")
        package.add(
            f"ppt/slideLayouts/slideLayout{number}.xml",
            f"{PARTS}.slideLayout+xml",
            f'{HEADER}<p:sldLayout {NAMESPACES} type="{layout.kind}" preserve="1"><p:cSld name="{layout.name}">'
            f"<p:spTree>{EMPTY_TREE}"
            f"{_holders(layout.holders, canvas)}</p:spTree></p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>"
            "</p:sldLayout>",
            relations,
        )


def _holders(holders, canvas: Canvas) -> str:
    written = []
    for number, (kind, attributes, prompt, (x, y, width, height)) in enumerate(holders, 2):
        written.append(
            f'<p:sp><p:nvSpPr><p:cNvPr id="{number}" name="{kind.title()} {number}"/><p:cNvSpPr><a:spLocks noGrp="1"/>'
            "</p:cNvSpPr>"
            f"<p:nvPr><p:ph {attributes}/></p:nvPr></p:nvSpPr><p:spPr><a:xfrm>"
            f'<a:off x="{emu(x * canvas.width)}" y="{emu(y * canvas.height)}"/>'
            f'<a:ext cx="{emu(width * canvas.width)}" cy="{emu(height * canvas.height)}"/></a:xfrm>'
            '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody>'
            f'<a:bodyPr anchor="{"ctr" if kind == "title" else "t"}">'
            f'<a:normAutofit/></a:bodyPr><a:lstStyle/><a:p><a:r><a:rPr lang="en-US"/><a:t>{prompt}</a:t></a:r></a:p>'
            "</p:txBody></p:sp>"
        )
    return "".join(written)


def _level(number: int, size: int, font: str, bold: bool = False, bullet: bool = False) -> str:
    indent = f'marL="{228600 * (2 * number - 1)}" indent="-228600"' if bullet else 'marL="0" indent="0"'
    strong = ' b="1"' if bold else ""
    mark = '<a:buFont typeface="Arial"/><a:buChar char="&#8226;"/>' if bullet else "<a:buNone/>"
    return (
        f'<a:lvl{number}pPr {indent} algn="l">{mark}<a:defRPr sz="{size}"{strong}>'
        f'<a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:latin typeface="+{font}-lt"/>'
        f'<a:ea typeface="+{font}-ea"/>'
        f'<a:cs typeface="+{font}-cs"/></a:defRPr></a:lvl{number}pPr>'
    )
