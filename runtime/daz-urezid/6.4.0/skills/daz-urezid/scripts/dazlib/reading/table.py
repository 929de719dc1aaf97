"""Tables with their merged cells."""
from collections.abc import Iterator
from typing import NamedTuple

from lxml.etree import _Element as Element

from .alternate import child, children
from .names import local, name, pixels, truth, whole
from .text import Formats, TextBody, text_body


class Cell(NamedTuple):
    element: Element
    row: int
    column: int
    rows: int
    """How many it covers."""
    columns: int
    is_covered: bool
    """Whether another cell lies over it, so that its text isn't seen."""
    body: TextBody | None
    """None in a cell that never had a text."""

    @property
    def text(self) -> str:
        return self.body.text if self.body and not self.is_covered else ""


class Table(NamedTuple):
    rows: list[list[Cell]]
    widths: list[float]
    """Of the columns."""
    heights: list[float]

    @property
    def cells(self) -> Iterator[Cell]:
        for row in self.rows:
            yield from row


def read_table(element: Element, formats: Formats) -> Table:
    """From `a:tbl`."""
    lines = [part for part in children(element) if local(part) == "tr"]
    grid = child(element, name("a:tblGrid"))
    return Table(
        [_row(line, number, formats) for number, line in enumerate(lines)],
        [pixels(column.get("w")) for column in children(grid)] if grid is not None else [],
        [pixels(line.get("h")) for line in lines],
    )


def _row(line: Element, row: int, formats: Formats) -> list[Cell]:
    cells = [part for part in children(line) if local(part) == "tc"]
    return [_cell(cell, row, column, formats) for column, cell in enumerate(cells)]


def _cell(element: Element, row: int, column: int, formats: Formats) -> Cell:
    text = child(element, name("a:txBody"))
    return Cell(
        element,
        row,
        column,
        max(1, whole(element.get("rowSpan"), 1)),
        max(1, whole(element.get("gridSpan"), 1)),
        truth(element.get("hMerge")) or truth(element.get("vMerge")),
        text_body(text, formats) if text is not None else None,
    )
