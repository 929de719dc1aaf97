"""The deck's theme: its colours and fonts."""
from typing import NamedTuple

from .package import OFFICE, Package
from .palette import Palette
from .xml import DRAWING, HEADER, escaped


class ThemeFonts(NamedTuple):
    latin: str
    east_asian: str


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
