"""The colours that the style of a table gives its cells."""
from collections.abc import Iterator
from typing import NamedTuple

from lxml import etree
from lxml.etree import _Element as Element

from ..svg.color import Color
from .alternate import child, children
from .names import NAMES, name, truth
from .theme import Colors

USUAL = etree.fromstring(f"""<a:tblStyle xmlns:a="{NAMES["a"]}">
  <a:wholeTbl><a:tcStyle><a:fill><a:solidFill><a:schemeClr val="accent1"><a:tint val="20000"/></a:schemeClr>
  </a:solidFill></a:fill></a:tcStyle></a:wholeTbl>
  <a:firstRow><a:tcTxStyle><a:schemeClr val="lt1"/></a:tcTxStyle><a:tcStyle><a:fill><a:solidFill>
  <a:schemeClr val="accent1"/></a:solidFill></a:fill></a:tcStyle></a:firstRow></a:tblStyle>""")
"""Office programs know their own styles, and some decks only name them. New tables have this one."""


class CellStyle(NamedTuple):
    fill: Color | None
    text: Color | None


class TableStyle:
    def __init__(self, table: Element, styles: Element | None, colors: Colors) -> None:
        """From `a:tbl` and the `a:tblStyleLst` of its deck."""
        properties = child(table, name("a:tblPr"))
        self._options = {key for key, value in properties.items() if truth(value)} if properties is not None else set()
        self._colors = colors
        self._style: Element | None = None
        identity = child(properties, name("a:tableStyleId"))
        if identity is not None:
            listed = children(styles) if styles is not None else ()
            self._style = next((style for style in listed if style.get("styleId") == identity.text), USUAL)
        self._known: dict[tuple[str, ...], CellStyle] = {}

    def at(self, row: int, column: int, is_last_row: bool, is_last_column: bool) -> CellStyle:
        parts = tuple(self._parts(row, column, is_last_row, is_last_column))
        if parts not in self._known:
            self._known[parts] = self._combined([child(self._style, name(f"a:{part}")) for part in parts])
        return self._known[parts]

    def _parts(self, row: int, column: int, is_last_row: bool, is_last_column: bool) -> Iterator[str]:
        """What the format calls the parts of the table in which a cell lies, the strongest first."""
        edges = {"firstRow": row == 0, "lastRow": is_last_row, "firstCol": column == 0, "lastCol": is_last_column}
        yield from (edge for edge, is_here in edges.items() if is_here and edge in self._options)
        for option, first, place, letter in (("bandRow", "firstRow", row, "H"), ("bandCol", "firstCol", column, "V")):
            if option in self._options:
                yield f"band{(place - (first in self._options)) % 2 + 1}{letter}"
        yield "wholeTbl"

    def _combined(self, parts: list[Element | None]) -> CellStyle:
        fills = (child(part, name("a:tcStyle"), name("a:fill"), name("a:solidFill")) for part in parts)
        texts = (child(part, name("a:tcTxStyle")) for part in parts)
        written = (self._colors.of(color) for text in texts if text is not None for color in children(text))
        return CellStyle(next(filter(None, map(self._colors.inside, fills)), None), next(filter(None, written), None))
