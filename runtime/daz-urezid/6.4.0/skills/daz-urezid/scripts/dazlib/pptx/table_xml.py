"""Native tables."""
from ..drawing.geometry import Frame
from ..native.table import Table, TableCell
from .fill_xml import Embed, paint_xml, stroke_xml
from .palette import Palette
from .text_xml import TextWriter
from .xml import DRAWING, size

URI = f"{DRAWING.removesuffix('/main')}/table"


def table_xml(table: Table, frame: Frame, palette: Palette, text: TextWriter, embed: Embed) -> str:
    """The table itself; merged cells leave empty ones behind them."""
    cells = {(cell.data.row, cell.data.column): cell for cell in table.cells}
    owners = {
        (cell.data.row + i, cell.data.column + j): cell
        for cell in table.cells
        for i in range(cell.data.rows)
        for j in range(cell.data.columns)
    }
    grid = "".join(f'<a:gridCol w="{size(width)}"/>' for width in table.columns)
    rows = []
    for row, height in enumerate(table.rows):
        written = []
        for column in range(len(table.columns)):
            cell = cells.get((row, column))
            if cell:
                written.append(_cell_xml(cell, frame, palette, text, embed))
            else:
                written.append(_covered_xml(owners[row, column], row, column))
        rows.append(f'<a:tr h="{size(height)}">{"".join(written)}</a:tr>')
    header = ' firstRow="1"' if table.header else ""
    return f"<a:tbl><a:tblPr{header}/><a:tblGrid>{grid}</a:tblGrid>{''.join(rows)}</a:tbl>"


def _cell_xml(cell: TableCell, frame: Frame, palette: Palette, text: TextWriter, embed: Embed) -> str:
    span = (f' rowSpan="{cell.data.rows}"' if cell.data.rows > 1 else "") + (
        f' gridSpan="{cell.data.columns}"' if cell.data.columns > 1 else ""
    )
    left, top, right, bottom = map(size, cell.margins)
    borders = "".join(
        stroke_xml(stroke, frame, palette, embed, tag)
        for tag, stroke in zip(
            ("lnL", "lnR", "lnT", "lnB"), (cell.borders.left, cell.borders.right, cell.borders.top, cell.borders.bottom)
        )
    )
    return (
        f"<a:tc{span}><a:txBody><a:bodyPr/><a:lstStyle/>{''.join(text.paragraph(p, frame) for p in cell.paragraphs)}"
        "</a:txBody>"
        f'<a:tcPr marL="{left}" marR="{right}" marT="{top}" marB="{bottom}" anchor="ctr">{borders}'
        f"{paint_xml(cell.fill, frame, palette, embed)}</a:tcPr></a:tc>"
    )


def _covered_xml(owner: TableCell, row: int, column: int) -> str:
    merge = (' hMerge="1"' if column > owner.data.column else "") + (' vMerge="1"' if row > owner.data.row else "")
    return f"<a:tc{merge}><a:txBody><a:bodyPr/><a:lstStyle/><a:p><a:endParaRPr/></a:p></a:txBody><a:tcPr/></a:tc>"
