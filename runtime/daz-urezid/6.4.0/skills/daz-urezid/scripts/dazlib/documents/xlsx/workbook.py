"""The sheets of a workbook with what their cells show."""
import io
import zipfile
from collections.abc import Iterator
from pathlib import Path
from typing import NamedTuple

from lxml import etree
from lxml.etree import _Element as Element

from ...command import Failure
from ...reading.damaged_deck import DamagedDeck
from ...reading.names import truth
from ...reading.package import Package
from .number_format import Meaning, meanings, shown
from .sheet import LONGEST_CELL, RawCell, RawSheet, elements, read_sheet, text_of

MOST_SHEETS = 200


class Sheet(NamedTuple):
    name: str
    rows: list[tuple[int, dict[int, str]]]
    """The texts by column, with the numbers of the rows."""
    count: int
    is_whole: bool


class Workbook(NamedTuple):
    sheets: list[Sheet]
    hidden: list[str]


def read_workbook(path: Path) -> Workbook:
    try:
        package = Package(path)
    except DamagedDeck as error:
        raise Failure("the file is damaged, protected or no workbook") from error
    main = package.related("", "officeDocument")
    if not main:
        raise Failure("the file is no workbook")
    root = package.xml(main)
    listed = root.findall("{*}sheets/{*}sheet")
    hidden = [sheet.get("name", "") for sheet in listed if sheet.get("state", "visible") != "visible"]
    seen = [sheet for sheet in listed if sheet.get("state", "visible") == "visible"][:MOST_SHEETS]
    with zipfile.ZipFile(path) as archive:
        raw = [(sheet.get("name", ""), _raw(package, archive, main, sheet)) for sheet in seen]
        texts = _shared_texts(package, archive, main, [sheet for _, sheet in raw])
    settings = root.find("{*}workbookPr")
    since_1904 = settings is not None and truth(settings.get("date1904"))
    styles = package.related(main, "styles")
    looks = meanings(package.xml(styles) if styles and package.find(styles) else None)

    def text(cell: RawCell) -> str:
        if cell.kind == "s":
            return texts.get(cell.text, "")
        if cell.kind == "b":
            return "TRUE" if cell.text == "1" else "FALSE"
        if cell.kind == "d":
            return cell.text.removesuffix("Z").split(".")[0].removesuffix("T00:00:00").replace("T", " ")
        if cell.kind != "n":
            return cell.text
        return shown(cell.text, looks[cell.style] if cell.style < len(looks) else Meaning.NUMBER, since_1904)

    return Workbook(
        [
            Sheet(
                name,
                [(number, {column: text(cell) for column, cell in row.items()}) for number, row in sheet.rows],
                sheet.count,
                sheet.is_whole,
            )
            for name, sheet in raw
        ],
        hidden,
    )


def _raw(package: Package, archive: zipfile.ZipFile, main: str, sheet: Element) -> RawSheet:
    identity = next((value for key, value in sheet.attrib.items() if key.endswith("}id")), "")
    relation = package.relations(main).get(identity)
    if not relation or relation.kind != "worksheet" or not package.find(relation.target):
        return RawSheet([], 0, True)
    with _opened(package, archive, relation.target) as file:
        try:
            return read_sheet(file)
        except (etree.XMLSyntaxError, zipfile.BadZipFile, ValueError) as error:
            raise Failure("a sheet of the workbook is damaged") from error


def _opened(package: Package, archive: zipfile.ZipFile, part: str) -> io.BufferedIOBase:
    written = {name.replace("\\", "/").lstrip("/").lower(): name for name in archive.namelist()}
    return archive.open(written[package.find(part).lower()])


def _shared_texts(
    package: Package, archive: zipfile.ZipFile, main: str, sheets: list[RawSheet]
) -> dict[str, str]:
    """Those that cells name, by their number."""
    needed = {cell.text for sheet in sheets for _, row in sheet.rows for cell in row.values() if cell.kind == "s"}
    part = package.related(main, "sharedStrings")
    if not needed or not part or not package.find(part):
        return {}
    found: dict[str, str] = {}
    with _opened(package, archive, part) as file:
        for number, text in enumerate(_texts(file)):
            if str(number) in needed:
                found[str(number)] = text
                if len(found) == len(needed):
                    break
    return found


def _texts(file: io.BufferedIOBase) -> Iterator[str]:
    try:
        for element in elements(file, "si"):
            yield text_of(element)[:LONGEST_CELL]
    except (etree.XMLSyntaxError, zipfile.BadZipFile) as error:
        raise Failure("the texts of the workbook are damaged") from error
