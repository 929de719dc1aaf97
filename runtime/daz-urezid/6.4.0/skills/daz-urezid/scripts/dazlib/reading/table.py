"""Tables with their merged cells."""
from collections.abc import Iterator
from typing import NamedTuple

from lxml.etree import _Element as Element

from ..svg.color import Color
from .alternate import child, children
from .names import local, name, pixels, truth, whole
from .table_style import CellStyle, TableStyle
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
    fill: Color | None = None
    """Its plain colour, given by itself or by the style of the table."""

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

    @property
    def texts(self) -> Iterator[TextBody]:
        """Those that are seen."""
        return (cell.body for cell in self.cells if cell.body and not cell.is_covered)


def read_table(element: Element, formats: Formats, styles: Element | None) -> Table:
    """From `a:tbl`, with the styles that tables of its deck have."""
    lines = [part for part in children(element) if local(part) == "tr"]
    grid = child(element, name("a:tblGrid"))
    style = TableStyle(element, styles, formats.colors)
    return Table(
        [_row(line, number, number == len(lines) - 1, formats, style) for number, line in enumerate(lines)],
        [pixels(column.get("w")) for column in children(grid)] if grid is not None else [],
        [pixels(line.get("h")) for line in lines],
    )


def _row(line: Element, row: int, is_last: bool, formats: Formats, style: TableStyle) -> list[Cell]:
    cells = [part for part in children(line) if local(part) == "tc"]
    return [
        _cell(cell, row, column, formats, style.at(row, column, is_last, column == len(cells) - 1))
        for column, cell in enumerate(cells)
    ]


def _cell(element: Element, row: int, column: int, formats: Formats, style: CellStyle) -> Cell:
    text = child(element, name("a:txBody"))
    return Cell(
        element,
        row,
        column,
        max(1, whole(element.get("rowSpan"), 1)),
        max(1, whole(element.get("gridSpan"), 1)),
        truth(element.get("hMerge")) or truth(element.get("vMerge")),
        text_body(text, formats._replace(color=style.text)) if text is not None else None,
        _fill(child(element, name("a:tcPr")), formats, style),
    )


def _fill(properties: Element | None, formats: Formats, style: CellStyle) -> Color | None:
    parts = children(properties) if properties is not None else ()
    own = next((part for part in parts if local(part).endswith("Fill")), None)
    if own is None:
        return style.fill
    return formats.colors.inside(own) if local(own) == "solidFill" else None
