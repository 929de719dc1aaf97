"""The text of a document from top to bottom: headings, lists, tables, and what stands in boxes."""
from collections.abc import Callable, Iterator
from typing import NamedTuple

from lxml.etree import _Element as Element

from ..markdown import heading, plain, table
from .names import members, value, w, whole
from .numbering import BULLET, Label, Numbering
from .paragraph import ParagraphContent, ParagraphReader
from .styles import Styles

DEEPEST = 20
"""Tables and boxes may stand in each other."""
MOST_PARAGRAPHS = 100_000
"""Some thousand pages."""
LONGEST_TITLE = 80
MOST_COLUMNS = 200


class Part(NamedTuple):
    """A piece of the document with the lines that it takes."""

    markdown: str
    text: str
    level: int = 0
    """Of a heading, from 1."""
    looks_like_title: bool = False
    notes: tuple[tuple[str, str], ...] = ()
    content: ParagraphContent | None = None
    """What hangs on a paragraph and is written behind it."""


class Body:
    def __init__(self, styles: Styles, numbering: Numbering, foreign: Callable[[Element], Iterator[Part]]) -> None:
        self._styles = styles
        self._numbering = numbering
        self._foreign = foreign
        """Reads texts in other formats, which a document may hold as they are."""
        self.reader = ParagraphReader(styles)
        self._left = MOST_PARAGRAPHS

    @property
    def is_cut(self) -> bool:
        """Whether there was more than anybody reads."""
        return self._left <= 0

    def parts(self, parent: Element, depth: int = 0) -> Iterator[Part]:
        before = ""
        for element in members(parent) if depth < DEEPEST else ():
            if self.is_cut:
                return
            if element.tag == w("p"):
                self._left -= 1
                content = self.reader.read(element)
                content.text, before = before + content.text, ""
                if self._goes_on(element):
                    before = content.text
                else:
                    yield from self._paragraph(element, content, depth)
            elif element.tag == w("tbl"):
                yield from self._table(element, depth)
            elif element.tag == w("altChunk"):
                yield from self._foreign(element)

    def _goes_on(self, paragraph: Element) -> bool:
        """Who deletes the end of a paragraph makes one of two."""
        return paragraph.find(f"{w('pPr')}/{w('rPr')}/{w('del')}") is not None

    def _paragraph(self, element: Element, content: ParagraphContent, depth: int) -> Iterator[Part]:
        properties = element.find(w("pPr"))
        text = "\n".join(" ".join(line.split()) for line in content.text.split("\n")).strip()
        text = " ".join([text, *content.word_art]).strip()
        # Paragraphs without words are counted too.
        label = self._numbering.label(properties)
        notes = tuple(content.notes)
        if text:
            level = self._styles.level(properties)
            is_title = content.is_bold and not label and len(text) <= LONGEST_TITLE and text[-1] not in ".。,，;；"
            number = label.text if label and label.text != BULLET else ""
            shown = f"{number} {text}".strip()
            yield Part(_written(text, level, label), shown, level or 0, is_title, notes, content)
        elif content.pictures or content.charts or content.diagrams:
            yield Part("", "", content=content)
        for formula in content.formulas:
            yield Part(plain(formula), formula)
        for box in content.boxes:
            yield from self.parts(box, depth + 1)

    def _table(self, element: Element, depth: int) -> Iterator[Part]:
        rows = [row for row in members(element) if row.tag == w("tr") and not _is_deleted(row, "trPr", "del")]
        read = [[(cell, list(self.parts(cell, depth + 1))) for cell in members(row) if _is_cell(cell)] for row in rows]
        found = [part for row in read for _, parts in row for part in parts]
        # Some tables only arrange a page.
        if max(map(len, read), default=0) < 2 or any(part.level or "\n|" in part.markdown for part in found):
            yield from found
            return
        lines = [_cells(row, cells) for row, cells in zip(rows, read)]
        if any(any(line) for line in lines):
            text = "\n".join(" ".join(filter(None, line)) for line in lines)
            notes = tuple(note for part in found for note in part.notes)
            yield Part(table(lines), text, notes=notes)
        yield from (Part("", "", content=part.content) for part in found if part.content and part.content.pictures)


def _written(text: str, level: int | None, label: Label | None) -> str:
    number = label.text if label and label.text != BULLET else ""
    if level:
        return heading(level, f"{number} {text}".strip())
    if not label:
        return plain(text)
    indent = "  " * label.level
    mark = number if number[:-1].isdecimal() and number[-1:] in (".", ")") else f"- {number}".strip()
    return f"{indent}{mark} " + plain(text).replace("\n", f"\n{indent}  ")


def _is_cell(element: Element) -> bool:
    return element.tag == w("tc") and not _is_deleted(element, "tcPr", "cellDel")


def _is_deleted(element: Element, properties: str, mark: str) -> bool:
    return element.find(f"{w(properties)}/{w(mark)}") is not None


def _cells(row: Element, cells: list[tuple[Element, list[Part]]]) -> list[str]:
    """The texts of a row. Cells that cover several columns leave the others blank."""
    line = [""] * min(MOST_COLUMNS, whole(value(row.find(f"{w('trPr')}/{w('gridBefore')}"))))
    for cell, parts in cells:
        merged = cell.find(f"{w('tcPr')}/{w('vMerge')}")
        is_covered = merged is not None and value(merged, "continue") == "continue"
        line.append("" if is_covered else " ".join(part.text for part in parts if part.text))
        width = whole(value(cell.find(f"{w('tcPr')}/{w('gridSpan')}")), 1)
        line += [""] * (min(width, MOST_COLUMNS) - 1)
    return line[:MOST_COLUMNS]
