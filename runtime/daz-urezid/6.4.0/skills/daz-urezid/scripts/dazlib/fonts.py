"""How wide and high text is, from a table that ships with the pack: the same on every machine.

The table holds widths of free fonts that equal the named ones. Chinese, Japanese and Korean characters fill a square.
"""
import json
import re
import unicodedata
from collections.abc import Sequence
from functools import lru_cache
from pathlib import Path
from typing import NamedTuple

from .direction import is_right_to_left

EAST_ASIAN = re.compile(
    "[\u1100-\u11ff\u2e80-\ua4cf\ua960-\ua97f\uac00-\ud7ff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6"
    "\U00020000-\U0003ffff]"
)
_PICTOGRAM = re.compile("[\u2460-\u24ff\u2600-\u27bf\U0001f000-\U0001faff]")
_WEIGHTLESS = re.compile("[\u0300-\u036f\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufe0e\ufe0f]")
"""Accents that combine, joiners and signs that tell how to read."""

_east_asian_family = re.compile(
    r"CJK|YaHei|JhengHei|SimSun|SimHei|NSimSun|MingLiU|PingFang|Heiti|STSong|Songti|Kaiti|FangSong|DengXian"
    r"|Microsoft Ya|Hiragino|Source Han|WenQuanYi|(Noto (Sans|Serif) (SC|TC|HK|JP|KR))\b|Meiryo|Yu Gothic"
    r"|MS P?(Gothic|Mincho)|Yu Mincho|Malgun|Apple SD|Batang|Gulim|Dotum|HarmonyOS Sans SC|Alibaba PuHuiTi|LXGW"
    r"|ZCOOL|Ma Shan Zheng|[^\x00-\u2dff]",
    re.I,
).search

GENERIC = {
    "serif": "Times New Roman",
    "ui-serif": "Times New Roman",
    "monospace": "Courier New",
    "ui-monospace": "Courier New",
    "sans-serif": "Arial",
    "system-ui": "Arial",
    "ui-sans-serif": "Arial",
    "ui-rounded": "Arial",
    "-apple-system": "Arial",
    "blinkmacsystemfont": "Arial",
    "cursive": "Arial",
    "fantasy": "Arial",
    "math": "Arial",
    "emoji": "Arial",
    "inherit": "Arial",
}
"""Words of CSS that name no font, and the fonts that browsers take for them."""

_AS_WIDE_AS = {
    "helvetica": "arial",
    "helvetica neue": "arial",
    "liberation sans": "arial",
    "arimo": "arial",
    "times": "times new roman",
    "liberation serif": "times new roman",
    "tinos": "times new roman",
    "courier": "courier new",
    "carlito": "calibri",
    "liberation mono": "courier new",
    "cousine": "courier new",
    "menlo": "courier new",
    "monaco": "courier new",
    "jetbrains mono": "courier new",
    "fira code": "courier new",
    "source code pro": "courier new",
    "caladea": "cambria",
    "roboto mono": "courier new",
    "sf mono": "courier new",
    "verdana": "dejavu sans",
    "gelasio": "georgia",
}

_japanese_or_korean = re.compile("[\u1100-\u11ff\u3040-\u30ff\uac00-\ud7ff]").search
_latin_letters = re.compile("[A-Za-z]").findall


class Widths(NamedTuple):
    by_character: dict[str, int]
    """In thousandths of the font size."""
    factor: float

    def of(self, text: str) -> float:
        """The width of `text` in font sizes."""
        total = 0
        for character in text:
            total += self.by_character.get(character) or _unlisted(character)
        return total * self.factor / 1000


class Font(NamedTuple):
    """Measures in font sizes, as browsers use them to seat text on its line."""

    ascent: float
    descent: float
    x_height: float
    regular: Widths
    bold: Widths


def font(families: Sequence[str]) -> Font:
    """The measures of the first known family of the list; a designer's fallbacks resemble the first choice."""
    return _font(tuple(families))


@lru_cache(1024)
def _font(families: tuple[str, ...]) -> Font:
    table = _table()
    for family in families or ("Times New Roman",):
        name = GENERIC.get(family.lower(), family).lower()
        name = _AS_WIDE_AS.get(name, name)
        if name in table:
            return table[name]
        if _east_asian_family(family):
            return table[
                "noto serif cjk sc" if re.search("song|sun|serif|ming|宋|明", family, re.I) else "noto sans cjk sc"
            ]
    arial = table["arial"]
    # A little wider, since a box that is too small does more harm than one that is too large.
    return arial._replace(regular=arial.regular._replace(factor=1.03), bold=arial.bold._replace(factor=1.03))


@lru_cache(1)
def _table() -> dict[str, Font]:
    stored = json.loads(Path(__file__).with_name("font_metrics.json").read_text(encoding="utf-8"))
    characters = stored["characters"]

    def widths(values: list[int]) -> Widths:
        return Widths(dict(zip(characters, values)), 1.0)

    return {
        name: Font(
            entry["ascent"] / 1000,
            entry["descent"] / 1000,
            entry["x_height"] / 1000,
            widths(entry["regular"]),
            widths(entry["bold"]),
        )
        for name, entry in stored["families"].items()
    }


@lru_cache(4096)
def _unlisted(character: str) -> int:
    if EAST_ASIAN.match(character) or _PICTOGRAM.match(character):
        return 1000
    if is_right_to_left(character):
        # Arabic letters are narrower where they are joined, and vowels stand above and below them.
        return 0 if unicodedata.combining(character) else 480
    return 0 if _WEIGHTLESS.match(character) else 560


def language(text: str) -> str:
    """In which language office programs look for mistakes."""
    return "zh-CN" if EAST_ASIAN.search(text) else "en-US"


def is_chinese(text: str) -> bool:
    """Whether a text is Chinese, though it may hold foreign names."""
    return 3 * len(EAST_ASIAN.findall(text)) > len(_latin_letters(text)) and not _japanese_or_korean(text)


@lru_cache(1024)
def office_names(families: tuple[str, ...]) -> tuple[str, str]:
    """The fonts for Latin and for East Asian text: as the page names them, without the generic words."""
    named = [family for family in families if family.lower() not in GENERIC]
    latin = named[0] if named else GENERIC.get(families[0].lower(), "Arial") if families else "Times New Roman"
    return latin, next((family for family in named if _east_asian_family(family)), latin)
