"""A workbook as Markdown.

People and programs often see only its beginning, so that tells something of every sheet.
"""
import re
from collections.abc import Iterator, Sequence
from itertools import chain
from pathlib import Path

from ..markdown import document, heading, plain, table
from ..picture_folder import PictureFolder
from .workbook import Sheet, Workbook, read_workbook

BEGINNING = 1950
"""Characters that are sure to be seen."""
MOST_CHARACTERS = 4_000_000
FEWEST_CHARACTERS = 20_000
"""For one sheet, however many there are."""
LONGEST_SAMPLE = 60
LONGEST_CONTENTS = 600
"""Of all names of sheets. Those that are hidden take a third at most, and stand behind the others."""
_long_fraction = re.compile(r"^(-?[0-9]+\.[0-9]{0,3}?[1-9][0-9]{0,2})[0-9]*$")


def xlsx_to_markdown(path: Path, _: PictureFolder) -> str:
    workbook = read_workbook(path)
    room = max(FEWEST_CHARACTERS, MOST_CHARACTERS // max(1, len(workbook.sheets)))
    filled = [sheet for sheet in workbook.sheets if sheet.rows]
    sheets = [block for sheet in filled for block in (heading(2, sheet.name), *_blocks(sheet, room))]
    if not sheets:
        return ""
    text = document([_contents(workbook), *sheets])
    return text if len(text) <= BEGINNING else document([*_overview(workbook), *sheets])


def _contents(workbook: Workbook) -> str:
    left_out = _listed(workbook.hidden, LONGEST_CONTENTS // 3)
    names = _listed([f"{sheet.name} ({_size(sheet)})" for sheet in workbook.sheets], LONGEST_CONTENTS - len(left_out))
    hidden = f" Hidden and left out: {left_out}." if left_out else ""
    return plain(f"Workbook with {len(workbook.sheets)} sheet{'s' * (len(workbook.sheets) != 1)}: {names}.{hidden}")


def _listed(names: Sequence[str], room: int) -> str:
    text = ", ".join(names)
    return text if len(text) <= room else f"{text[:room]}…"


def _size(sheet: Sheet) -> str:
    columns = len({column for _, row in sheet.rows for column in row})
    return f"{'' if sheet.is_whole else 'over '}{sheet.count} rows, {columns} columns" if sheet.count else "empty"


def _overview(workbook: Workbook) -> Iterator[str]:
    """What the workbook holds, then the same room for each sheet: its head, its end, and what fits between."""
    contents = _contents(workbook)
    yield contents
    filled = [sheet for sheet in workbook.sheets if sheet.rows]
    room = (BEGINNING - len(contents)) // len(filled)
    yield "\n".join(_sample(sheet, room) for sheet in filled)


def _sample(sheet: Sheet, room: int) -> str:
    rows = [" | ".join(map(_brief, row.values())) for _, row in sheet.rows]
    widest = max(len(row) for _, row in sheet.rows[:20])
    head = next(at for at, (_, row) in enumerate(sheet.rows) if len(row) == widest)
    text = f"- {sheet.name[:40]}: "
    left = room - len(text) - 1
    chosen: set[int] = set()
    for at in chain([head, len(rows) - 1], range(len(rows))):
        cost = len(rows[at]) + 2
        if at in chosen or (cost > left and len(chosen) > 1):
            continue
        if cost > left:
            rows[at] = rows[at][: max(0, left - 2 if chosen else left // 2)]
            cost = len(rows[at]) + 2
        chosen.add(at)
        left -= cost
        if left < 10:
            break
    return text + "; ".join(rows[at] for at in sorted(chosen))


def _brief(text: str) -> str:
    return _long_fraction.sub(r"\1", " ".join(text.split()))[:LONGEST_SAMPLE]


def _blocks(sheet: Sheet, room: int) -> Iterator[str]:
    """Blank rows part a sheet into tables. Rows of one cell above a table are its title."""
    block: list[dict[int, str]] = []
    before = 0
    kept = 0
    for at, (number, row) in enumerate(sheet.rows):
        is_last = at >= len(sheet.rows) - 3
        size = sum(map(len, row.values())) + 3 * len(row)
        if kept + size > room and not is_last:
            continue
        kept += size
        if number > before + 1 and block:
            yield from _table(block)
            block = []
        block.append(row)
        before = number
    yield from _table(block)
    if kept > room or len(sheet.rows) < sheet.count:
        yield "(Some rows in the middle of this sheet are left out.)"


def _table(rows: Sequence[dict[int, str]]) -> Iterator[str]:
    start = next((at for at, row in enumerate(rows) if len(row) > 1), len(rows))
    for row in rows[:start]:
        yield plain(next(iter(row.values())))
    rows = rows[start:]
    if rows:
        columns = sorted({column for row in rows for column in row})
        yield table([[row.get(column, "") for column in columns] for row in rows])
