"""The worksheet behind a chart, which opens when somebody edits its data."""
from collections.abc import Sequence

from ..native.payload import ChartData
from .package import OFFICE, Package
from .relations import Relations
from .xml import HEADER, RELATIONS, escaped

MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main"
SHEET = "Sheet1"


def column(number: int) -> str:
    """A, B ... Z, AA ... for 0, 1 ..."""
    letters = ""
    number += 1
    while number:
        number, rest = divmod(number - 1, 26)
        letters = chr(ord("A") + rest) + letters
    return letters


def cells(series: int | None, count: int) -> str:
    """The range of a series' values, or of the categories."""
    letter = column(0 if series is None else series + 1)
    return f"{SHEET}!${letter}$2:${letter}${count + 1}"


def name_cell(series: int) -> str:
    return f"{SHEET}!${column(series + 1)}$1"


def workbook(data: ChartData) -> bytes:
    rows = [["", *(series.name for series in data.series)]]
    rows += ([category, *(series.values[i] for series in data.series)] for i, category in enumerate(data.categories))
    sheet = "".join(f'<row r="{number}">{_row(row, number)}</row>' for number, row in enumerate(rows, 1))
    package = Package()
    top, book = Relations(), Relations()
    top.to("officeDocument", "xl/workbook.xml")
    package.add_relations("", top)
    sheet_id = book.to("worksheet", "worksheets/sheet1.xml")
    package.add(
        "xl/workbook.xml",
        f"{OFFICE}.spreadsheetml.sheet.main+xml",
        f'{HEADER}<workbook xmlns="{MAIN}" xmlns:r="{RELATIONS}"><sheets>'
        f'<sheet name="{SHEET}" sheetId="1" r:id="{sheet_id}"/></sheets>'
        "</workbook>",
        book,
    )
    package.add(
        "xl/worksheets/sheet1.xml",
        f"{OFFICE}.spreadsheetml.worksheet+xml",
        f'{HEADER}<worksheet xmlns="{MAIN}"><sheetData>{sheet}</sheetData></worksheet>',
    )
    return package.file()


def _row(values: Sequence[str | float | None], number: int) -> str:
    written = []
    for i, value in enumerate(values):
        place = f'r="{column(i)}{number}"'
        if isinstance(value, str):
            written.append(
                f'<c {place} t="inlineStr"><is><t xml:space="preserve">{escaped(value)}</t></is></c>' if value else ""
            )
        elif value is not None:
            written.append(f"<c {place}><v>{value!r}</v></c>")
    return "".join(written)
