"""The rows of a sheet, read as a stream and only as far as somebody wants to see them."""
import re
import time
from collections import deque
from collections.abc import Iterator
from typing import BinaryIO, NamedTuple

from lxml import etree
from lxml.etree import _Element as Element

MOST_ROWS = 5000
LAST_ROWS = 5
"""Of longer sheets: often they hold the sums."""
MOST_COLUMNS = 100
LONGEST_CELL = 2000
LONGEST_SECONDS = 3.0
_escaped = re.compile("_x([0-9A-Fa-f]{4})_")
"""How workbooks write characters that XML can't hold."""
_letters = re.compile("[A-Z]+")


class RawCell(NamedTuple):
    kind: str
    """As the format calls it: "s" for a shared text, "n" for a number ..."""
    text: str
    style: int


Row = dict[int, RawCell]
"""By column, from 0."""


class RawSheet(NamedTuple):
    rows: list[tuple[int, Row]]
    """With their numbers, from 1."""
    count: int
    """How many rows hold something."""
    is_whole: bool
    """Whether it was read to its end."""


def read_sheet(file: BinaryIO) -> RawSheet:
    """Raises `etree.XMLSyntaxError` for a damaged sheet."""
    first: list[tuple[int, Row]] = []
    last: deque[tuple[int, Row]] = deque(maxlen=LAST_ROWS)
    count = 0
    deadline = time.process_time() + LONGEST_SECONDS
    for number, row in _rows(file):
        count += 1
        (first if len(first) < MOST_ROWS else last).append((number, row))
        if count % 256 == 0 and time.process_time() > deadline:
            return RawSheet(first, count, False)
    return RawSheet([*first, *last], count, True)


def _rows(file: BinaryIO) -> Iterator[tuple[int, Row]]:
    number = 0
    for element in elements(file, "row"):
        number = int(element.get("r") or number + 1)
        row: Row = {}
        column = -1
        for cell in element.iterchildren("{*}c"):
            column = _column(cell.get("r")) if cell.get("r") else column + 1
            if column < MOST_COLUMNS and (read := _cell(cell)):
                row[column] = read
        if row:
            yield number, row


def elements(file: BinaryIO, name: str) -> Iterator[Element]:
    """The elements of a name, each of which is forgotten once the next one is asked for."""
    parser = etree.iterparse(
        file,
        events=("end",),
        tag=f"{{*}}{name}",
        resolve_entities=False,
        no_network=True,
        load_dtd=False,
        huge_tree=False,
        remove_comments=True,
        remove_pis=True,
    )
    for _, element in parser:
        yield element
        element.clear()
        while element.getprevious() is not None:
            del element.getparent()[0]


def _column(place: str) -> int:
    found = _letters.match(place.upper())
    column = 0
    for letter in found[0][:4] if found else "A":
        column = column * 26 + ord(letter) - ord("A") + 1
    return column - 1


def _cell(cell: Element) -> RawCell | None:
    kind = cell.get("t", "n")
    if kind == "inlineStr":
        text = text_of(cell.find("{*}is"))
    else:
        text = cell.findtext("{*}v", "")
        formula = cell.findtext("{*}f", "")
        if not text and formula:
            # Files that no spreadsheet program has written hold no results.
            kind, text = "str", f"={formula}"
    style = cell.get("s", "")
    return RawCell(kind, text[:LONGEST_CELL], int(style) if style.isdecimal() else 0) if text.strip() else None


def text_of(element: Element | None) -> str:
    """A text with several formats, without the hints on how it is pronounced."""
    if element is None:
        return ""
    runs = element.iterfind("{*}r/{*}t")
    text = "".join(run.text or "" for run in (*element.iterfind("{*}t"), *runs))
    return _escaped.sub(lambda found: chr(int(found[1], 16)), text) if "_x" in text else text
