"""The deck's theme: its colours and fonts."""
from typing import NamedTuple

from .package import OFFICE, Package
from .palette import Palette
from .theme_fonts import ThemeFonts, Typeface
from .xml import DRAWING, HEADER, escaped


class Theme(NamedTuple):
    """What all slides of a deck have in common."""

    palette: Palette
    fonts: ThemeFonts
    in_chinese: bool = False


def add_theme(package: Package, name: str, theme: Theme) -> None:
    colors = "".join(f'<a:{slot}><a:srgbClr val="{rgb}"/></a:{slot}>' for slot, rgb in theme.palette.colors.items())
    accent = theme.palette.colors["accent1"]
    colors += f'<a:hlink><a:srgbClr val="{accent}"/></a:hlink><a:folHlink><a:srgbClr val="{accent}"/></a:folHlink>'
    fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
    line = f'<a:ln w="9525">{fill}</a:ln>'
    plain = "<a:effectStyle><a:effectLst/></a:effectStyle>"
    package.add(
        f"ppt/theme/{name}.xml",
        f"{OFFICE}.theme+xml",
        f'{HEADER}<a:theme xmlns:a="{DRAWING}" name="Deck"><a:themeElements><a:clrScheme name="Deck">{colors}'
        "</a:clrScheme>"
        f'<a:fontScheme name="Deck"><a:majorFont>{_font_xml(theme.fonts.heading)}</a:majorFont>'
        f"<a:minorFont>{_font_xml(theme.fonts.body)}</a:minorFont></a:fontScheme>"
        f'<a:fmtScheme name="Deck"><a:fillStyleLst>{fill * 3}</a:fillStyleLst><a:lnStyleLst>{line * 3}</a:lnStyleLst>'
        f"<a:effectStyleLst>{plain * 3}</a:effectStyleLst><a:bgFillStyleLst>{fill * 3}</a:bgFillStyleLst></a:fmtScheme>"
        f"</a:themeElements></a:theme>",
    )


def _font_xml(face: Typeface) -> str:
    latin, east_asian = map(escaped, face)
    return f'<a:latin typeface="{latin}"/><a:ea typeface="{east_asian}"/><a:cs typeface=""/>'


def color_map(dark: bool) -> str:
    ground, text = ("dk", "lt") if dark else ("lt", "dk")
    accents = " ".join(f'accent{i}="accent{i}"' for i in range(1, 7))
    return f'bg1="{ground}1" tx1="{text}1" bg2="{ground}2" tx2="{text}2" {accents} hlink="hlink" folHlink="folHlink"'
