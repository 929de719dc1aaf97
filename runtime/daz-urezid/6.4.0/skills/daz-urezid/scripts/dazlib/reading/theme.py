"""The colours and fonts of a theme, and what a slide's colours mean."""
import colorsys
from collections.abc import Mapping
from typing import NamedTuple

from lxml.etree import _Element as Element

from ..svg.color import NAMES as COLOR_NAMES
from ..svg.color import Color
from .alternate import child, children
from .names import local, name, number, share

SCRIPTS = {"zh-TW": "Hant", "zh-HK": "Hant", "zh-MO": "Hant", "zh": "Hans", "ja": "Jpan", "ko": "Hang"}
"""How themes call the writing of a language."""
SAME = {key: key for key in ("accent1", "accent2", "accent3", "accent4", "accent5", "accent6", "hlink", "folHlink")}
USUAL_MAP = {"bg1": "lt1", "tx1": "dk1", "bg2": "lt2", "tx2": "dk2", **SAME}
FONTS = {"+mj": "majorFont", "+mn": "minorFont"}
TAGS = {"lt": "latin", "ea": "ea", "cs": "cs"}
SHORT_WORDS = {"dk": "dark", "lt": "light", "med": "medium"}


class Theme:
    def __init__(self, root: Element | None) -> None:
        elements = child(root, name("a:themeElements"))
        scheme = child(elements, name("a:clrScheme"))
        slots = {local(slot): next(children(slot), None) for slot in children(scheme)} if scheme is not None else {}
        self.palette: dict[str, Color] = {
            key: color for key, slot in slots.items() if (color := color_of(slot, {}, {})) is not None
        }
        """In the order dk1, lt1, dk2, lt2, accent1 ... of the theme."""
        self._fonts = child(elements, name("a:fontScheme"))

    def font(self, written: str, language: str = "") -> str | None:
        """The real name of a font: "+mj-ea" means the East Asian one for titles."""
        if not written.startswith("+"):
            return written or None
        tag = TAGS.get(written[4:], "latin")
        fonts = child(self._fonts, name(f"a:{FONTS.get(written[:3], 'minorFont')}"))
        named = child(fonts, name(f"a:{tag}"))
        if named is not None and named.get("typeface"):
            return named.get("typeface")
        script = SCRIPTS.get(language, SCRIPTS.get(language[:2]))
        if fonts is None or not script or tag != "ea":
            return None
        return next((font.get("typeface") for font in children(fonts) if font.get("script") == script), None)


class Colors(NamedTuple):
    """What the names of colours mean on one slide."""

    theme: Theme
    mapping: Mapping[str, str] = USUAL_MAP

    def of(self, element: Element | None, placeholder: Color | None = None) -> Color | None:
        """The colour that an element such as `a:srgbClr` gives; `placeholder` stands for the one of a style."""
        named = {key: self.theme.palette.get(slot) for key, slot in self.mapping.items()}
        return color_of(element, {**self.theme.palette, **named, "phClr": placeholder}, self.theme.palette)

    def inside(self, element: Element | None, placeholder: Color | None = None) -> Color | None:
        """The colour in a fill such as `a:solidFill`."""
        return self.of(next(children(element), None), placeholder) if element is not None else None


def color_of(
    element: Element | None, named: Mapping[str, Color | None], palette: Mapping[str, Color]
) -> Color | None:
    if element is None:
        return None
    value = element.get("val", "")
    match local(element):
        case "srgbClr":
            color = _hex(value)
        case "sysClr":
            color = _hex(element.get("lastClr") or ("FFFFFF" if value == "window" else "000000"))
        case "schemeClr":
            color = named.get(value)
        case "prstClr":
            color = _preset(value)
        case "scrgbClr":
            color = _from_shares([_displayed(share(element.get(key), 0.0)) for key in "rgb"])
        case "hslClr":
            hue = number(element.get("hue")) / 21_600_000
            color = _from_shares(colorsys.hls_to_rgb(hue, share(element.get("lum")), share(element.get("sat"))))
        case _:
            return None
    for change in children(element) if color else ():
        color = _changed(color, local(change), share(change.get("val")))
    return color


def _hex(text: str) -> Color | None:
    try:
        return Color("%06X" % int(text, 16)) if len(text) == 6 else None
    except ValueError:
        return None


def _preset(word: str) -> Color | None:
    for short, long in SHORT_WORDS.items():
        if word.startswith(short) and not word.startswith(long):
            word = long + word[len(short) :]
    rgb = COLOR_NAMES.get(word.lower())
    return Color(rgb) if rgb else None


def _changed(color: Color, change: str, value: float) -> Color:
    shares = [channel / 255 for channel in color.channels]
    match change:
        case "alpha":
            return Color(color.rgb, min(1.0, max(0.0, value)))
        case "alphaMod":
            return color.faded(max(0.0, value))
        case "shade":
            shares = [_displayed(_linear(part) * value) for part in shares]
        case "tint":
            shares = [_displayed(_linear(part) * value + 1 - value) for part in shares]
        case "lumMod" | "lumOff" | "satMod" | "satOff" | "lum" | "sat":
            hue, light, full = colorsys.rgb_to_hls(*shares)
            if change.startswith("lum"):
                light = _combined(light, change[3:], value)
            else:
                full = _combined(full, change[3:], value)
            shares = colorsys.hls_to_rgb(hue, light, full)
        case "inv":
            shares = [1 - part for part in shares]
        case "gray":
            shares = [0.299 * shares[0] + 0.587 * shares[1] + 0.114 * shares[2]] * 3
    return Color(_from_shares(shares).rgb, color.alpha)


def _combined(old: float, how: str, value: float) -> float:
    new = {"Mod": old * value, "Off": old + value}.get(how, value)
    return min(1.0, max(0.0, new))


def _from_shares(shares) -> Color:
    return Color("%02X%02X%02X" % tuple(round(255 * min(1.0, max(0.0, part))) for part in shares))


def _linear(part: float) -> float:
    return part / 12.92 if part <= 0.04045 else ((part + 0.055) / 1.055) ** 2.4


def _displayed(part: float) -> float:
    part = min(1.0, max(0.0, part))
    return part * 12.92 if part <= 0.0031308 else 1.055 * part ** (1 / 2.4) - 0.055
