"""A PDF document as Markdown."""
import logging
import time
from collections.abc import Iterator
from contextlib import suppress
from itertools import groupby, islice
from pathlib import Path
from typing import BinaryIO, NamedTuple

from pdfminer.pdfdocument import PDFDocument, PDFEncryptionError
from pdfminer.pdfpage import PDFPage
from pdfminer.pdfparser import PDFParser

from ...command import Failure
from ..markdown import document
from ..patience import OutOfPatience, Patience
from ..picture_folder import PictureFolder
from .character_maps import use_whole_maps
from .drawn_page import PageReader, Picture
from .flow import Block, Style, blocks
from .illustrations import illustrated
from .mended_file import mended
from .page_text import PageText, page_text
from .reading_order import regions
from .running_lines import without_running_lines

MOST_PAGES = 1000
LONGEST_PAGE = 2.5
"""Seconds after which a page keeps what has been read of it."""
SLOW_SECONDS = 5.5
"""For everything that takes longer than usual."""


class Damaged(Failure):
    """Such a file may become readable when its objects are looked for one by one."""


class ReadPage(NamedTuple):
    text: PageText
    pictures: list[Picture]


def pdf_to_markdown(path: Path, folder: PictureFolder | None) -> str:
    # The reader complains about each small fault that it mends.
    logging.disable()
    use_whole_maps()
    with path.open("rb") as file:
        patience = Patience(SLOW_SECONDS)
        pages = _read(file, patience)
        is_longer = len(pages) > MOST_PAGES or patience.is_over
        pages = pages[:MOST_PAGES]
        if not any(page.text.phrases for page in pages):
            slow = "the file takes too long to read"
            raise Failure(slow if patience.is_over else "no readable text: the pages are pictures or empty")
        flow = list(_flow([page.text for page in pages]))
        if folder:
            flow = illustrated(flow, [page.pictures for page in pages], folder)
    return document([*(block.markdown for block in flow), *_remarks(pages, is_longer)])


def _read(file: BinaryIO, patience: Patience) -> list[ReadPage]:
    """Of a damaged document, whichever way shows more of it."""
    pages: list[ReadPage] = []
    others: list[ReadPage] = []
    start = time.process_time()
    try:
        pages.extend(islice(_pages(file, patience), MOST_PAGES + 1))
        # Where objects aren't where they should be, most pages are blank.
        filled = sum(bool(page.text.phrases or page.pictures) for page in pages)
        if 2 * filled > len(pages) or time.process_time() - start > LONGEST_PAGE:
            return pages
    except Damaged:
        pass
    try:
        others.extend(islice(_pages(mended(file), patience), MOST_PAGES + 1))
    except Damaged:
        if not pages and not others:
            raise
    return max(pages, others, key=lambda found: sum(len(page.text.phrases) for page in found))


def _pages(file: BinaryIO, patience: Patience) -> Iterator[ReadPage]:
    reader, pages = PageReader(), _listed(file)
    while not patience.is_over and (page := _next(pages, patience)):
        read = ReadPage(PageText(0.0, [], []), [])
        # A page that can't be read costs nothing but itself.
        with suppress(Exception, OutOfPatience), patience.step():
            drawn = reader.read(page, LONGEST_PAGE)
            read = ReadPage(page_text(drawn), drawn.pictures)
        yield read


def _next(pages: Iterator[PDFPage], patience: Patience) -> PDFPage | None:
    try:
        with patience.step():
            return next(pages, None)
    except PDFEncryptionError as error:
        raise Failure("the file is encrypted and opens only with its password") from error
    except OutOfPatience:
        return None
    except Exception as error:
        raise Damaged("the file is damaged or no PDF document") from error


def _listed(file: BinaryIO) -> Iterator[PDFPage]:
    yield from PDFPage.create_pages(PDFDocument(PDFParser(file)))


def _flow(texts: list[PageText]) -> Iterator[Block]:
    pages = without_running_lines([(text.height, text.phrases) for text in texts])
    style = Style.of([phrase for phrases in pages for phrase in phrases])
    for number, (phrases, text) in enumerate(zip(pages, texts)):
        for rows in regions(phrases):
            yield from blocks(number, rows, style)
        yield from blocks(number, [[phrase] for phrase in text.asides], style)


def _remarks(pages: list[ReadPage], is_longer: bool) -> Iterator[str]:
    """What the text can't show of the document."""
    unread = [number for number, page in enumerate(pages, 1) if page.pictures and not page.text.phrases]
    if unread:
        yield f"(Without text, since they are pictures: pages {_ranges(unread)}.)"
    if is_longer:
        yield f"(The document is longer: this is the text of its first {len(pages)} pages.)"


def _ranges(numbers: list[int]) -> str:
    runs = [[n for _, n in run] for _, run in groupby(enumerate(numbers), key=lambda item: item[1] - item[0])]
    return ", ".join(f"{run[0]}–{run[-1]}" if len(run) > 1 else str(run[0]) for run in runs)
