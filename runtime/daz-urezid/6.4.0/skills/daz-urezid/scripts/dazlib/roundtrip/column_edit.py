"""The columns of a table, made for its old figures: one that gains a digit would be broken in two."""
from collections.abc import Iterator, Mapping, Sequence
from typing import NamedTuple

from ..canvas import EMU_PER_PIXEL
from ..reading.alternate import child, children
from ..reading.names import name, pixels
from ..reading.table import Cell, Table
from .markup import Edit, Markup
from .room import SLACK
from .text_edit import lines_of
from .text_room import breadth

MARGIN = "91440"
"""At the left and the right of cells that give none."""
NewTexts = Mapping[tuple[int, int], Sequence[str]]
"""By row and column."""


class _Column(NamedTuple):
    lacks: float
    spares: float
    """What it can give away without another line break."""


def column_edits(markup: Markup, table: Table, new: NewTexts) -> Iterator[Edit]:
    """What keeps new words whole, if other columns have room for that. The table stays as wide as it is."""
    columns = [_column(table, new, number) for number in range(len(table.widths))]
    lack, room = (sum(getattr(column, field) for column in columns) for field in _Column._fields)
    if not 0 < lack <= room:
        return
    grid = child(table.rows[0][0].element.getparent().getparent(), name("a:tblGrid"))
    for element, width, column in zip(children(grid), table.widths, columns):
        wide = round((width + column.lacks - column.spares * lack / room) * EMU_PER_PIXEL)
        yield markup.with_attributes(element, {"w": wide})


def _column(table: Table, new: NewTexts, number: int) -> _Column:
    width, old_word, word, line = table.widths[number], 0.0, 0.0, 0.0
    for cell in (row[number] for row in table.rows if number < len(row)):
        if cell.columns > 1 or cell.is_covered or not cell.body or not (lines := lines_of(cell.body)):
            continue
        margins, old = _margins(cell), [each.text for each in lines]
        before, after = (breadth(lines, texts) for texts in (old, new.get((cell.row, number), old)))
        old_word = max(old_word, margins + before.word)
        word, line = max(word, margins + SLACK * after.word), max(line, margins + SLACK * after.line)
    is_broken = word > max(width, SLACK * old_word)
    return _Column(word - width if is_broken else 0.0, max(0.0, width - line))


def _margins(cell: Cell) -> float:
    given = child(cell.element, name("a:tcPr"))
    return sum(pixels(MARGIN if given is None else given.get(side, MARGIN)) for side in ("marL", "marR"))
