"""Numbers and bullets of paragraphs, counted as the document shows them."""
import re
from typing import NamedTuple

from lxml.etree import _Element as Element

from .names import is_on, value, w, whole
from .styles import Styles

BULLET = "•"
LEVELS = 9
_DIGITS = "零一二三四五六七八九"
_ROMAN = ((1000, "m"), (900, "cm"), (500, "d"), (400, "cd"), (100, "c"), (90, "xc"), (50, "l"), (40, "xl"), (10, "x"))
_SMALL_ROMAN = ((9, "ix"), (5, "v"), (4, "iv"), (1, "i"))
_place = re.compile(r"%([1-9])")


class Label(NamedTuple):
    text: str
    """Such as "1.2", "b)" or a bullet."""
    level: int
    """From 0."""


class Numbering:
    def __init__(self, root: Element | None, styles: Styles) -> None:
        self._styles = styles
        self._lists = {n.get(w("numId"), ""): n for n in root.findall(w("num"))} if root is not None else {}
        abstract = root.findall(w("abstractNum")) if root is not None else []
        self._abstract = {one.get(w("abstractNumId"), ""): one for one in abstract}
        self._counts: dict[str, list[int | None]] = {}
        self._begun: set[tuple[str, int]] = set()

    def label(self, properties: Element | None) -> Label | None:
        """That of the next paragraph in the document, given its `w:pPr`."""
        number, level = self._place_of(properties)
        levels = self._levels(number)
        if not levels or level not in levels:
            return None
        counts = self._count(number, level, levels)
        look = levels[level]
        if value(look.find(w("numFmt")), "decimal") == "bullet":
            return Label(BULLET, level)
        text = value(look.find(w("lvlText")))
        is_legal = is_on(look.find(w("isLgl")))

        def shown(found: re.Match[str]) -> str:
            at = int(found[1]) - 1
            kind = "decimal" if is_legal or at not in levels else value(levels[at].find(w("numFmt")), "decimal")
            return written(counts[at] if counts[at] is not None else 1, kind)

        return Label(_place.sub(shown, text).strip(), level)

    def _place_of(self, properties: Element | None) -> tuple[str, int]:
        own = properties.find(w("numPr")) if properties is not None else None
        inherited, style = self._styles.find(self._styles.of(properties), "pPr", "numPr")
        given = [found for found in (own, inherited) if found is not None]
        number = next((value(n) for found in given if (n := found.find(w("numId"))) is not None), "")
        level = next((value(n) for found in given if (n := found.find(w("ilvl"))) is not None), None)
        if level is None:
            # A list may say which style stands for which of its levels.
            tied = (at for at, look in self._levels(number).items() if value(look.find(w("pStyle"))) == style != "")
            return number, next(tied, 0)
        return number, min(LEVELS - 1, max(0, whole(level)))

    def _levels(self, number: str) -> dict[int, Element]:
        found = self._lists.get(number)
        abstract = self._abstract_of(number)
        if found is None or abstract is None:
            return {}
        levels = {whole(level.get(w("ilvl"))): level for level in abstract.findall(w("lvl"))}
        for override in found.findall(w("lvlOverride")):
            if (level := override.find(w("lvl"))) is not None:
                levels[whole(override.get(w("ilvl")))] = level
        return levels

    def _abstract_of(self, number: str, depth: int = 0) -> Element | None:
        found = self._lists.get(number)
        abstract = self._abstract.get(value(found.find(w("abstractNumId")))) if found is not None else None
        link = value(abstract.find(w("numStyleLink"))) if abstract is not None else ""
        if link and depth < 5:
            tied, _ = self._styles.find(link, "pPr", "numPr", "numId")
            return self._abstract_of(value(tied), depth + 1)
        return abstract

    def _count(self, number: str, level: int, levels: dict[int, Element]) -> list[int | None]:
        key = self._abstract_of(number).get(w("abstractNumId"), "")
        counts = self._counts.setdefault(key, [None] * LEVELS)
        override = self._lists[number].find(f"{w('lvlOverride')}[@{w('ilvl')}='{level}']/{w('startOverride')}")
        if override is not None and (number, level) not in self._begun:
            counts[level] = whole(value(override), 1)
        elif counts[level] is None:
            counts[level] = whole(value(levels[level].find(w("start"))), 1)
        else:
            counts[level] += 1
        self._begun.add((number, level))
        for deeper in range(level + 1, LEVELS):
            if deeper not in levels or value(levels[deeper].find(w("lvlRestart"))) != "0":
                counts[deeper] = None
        for above in range(level):
            if counts[above] is None and above in levels:
                counts[above] = whole(value(levels[above].find(w("start"))), 1)
        return counts


def written(number: int, kind: str) -> str:
    """A number as a list shows it."""
    if kind in ("lowerLetter", "upperLetter") and number > 0:
        letters = chr(ord("a") + (number - 1) % 26) * min(10, (number - 1) // 26 + 1)
        return letters if kind == "lowerLetter" else letters.upper()
    if kind in ("lowerRoman", "upperRoman") and 0 < number < 4000:
        return _roman(number) if kind == "lowerRoman" else _roman(number).upper()
    if kind.startswith(("chinese", "taiwanese", "japaneseCounting", "ideographDigital")) and 0 < number < 100:
        return _chinese(number)
    if kind.startswith("decimalEnclosedCircle") and 0 < number <= 20:
        return chr(0x245F + number)
    if kind == "decimalZero":
        return f"{number:02d}"
    return "" if kind == "none" else str(number)


def _roman(number: int) -> str:
    text = ""
    for worth, letters in (*_ROMAN, *_SMALL_ROMAN):
        text += letters * (number // worth)
        number %= worth
    return text


def _chinese(number: int) -> str:
    tens, ones = divmod(number, 10)
    return (_DIGITS[tens] if tens > 1 else "") + ("十" if tens else "") + (_DIGITS[ones] if ones else "")
