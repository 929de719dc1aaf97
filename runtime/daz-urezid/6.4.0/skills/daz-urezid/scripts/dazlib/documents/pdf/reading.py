"""A PDF document as Markdown."""
import logging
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
from .page_text import PageText, page_text
from .reading_order import regions
from .running_lines import without_running_lines

MOST_PAGES = 1000
LONGEST_PAGE = 2.5
"""Seconds after which a page keeps what has been read of it."""
SLOW_SECONDS = 5.5
"""For everything that takes longer than usual."""


class ReadPage(NamedTuple):
    text: PageText
    pictures: list[Picture]


def pdf_to_markdown(path: Path, folder: PictureFolder | None) -> str:
    # The reader complains about each small fault that it mends.
    logging.disable()
    use_whole_maps()
    with path.open("rb") as file:
        patience = Patience(SLOW_SECONDS)
        pages = list(islice(_pages(file, patience), MOST_PAGES + 1))
        is_longer = len(pages) > MOST_PAGES or patience.is_over
        pages = pages[:MOST_PAGES]
        if not any(page.text.phrases for page in pages):
            raise Failure("no readable text: the pages are pictures or empty")
        flow = list(_flow([page.text for page in pages]))
        if folder:
            flow = illustrated(flow, [page.pictures for page in pages], folder)
    return document([*(block.markdown for block in flow), *_remarks(pages, is_longer)])


def _pages(file: BinaryIO, patience: Patience) -> Iterator[ReadPage]:
    reader, pages = PageReader(), _listed(file)
    count = 0
    while not patience.is_over and (page := _next(pages, patience, is_first=not count)):
        read = ReadPage(PageText(0.0, [], []), [])
        # A page that can't be read costs nothing but itself.
        with suppress(Exception, OutOfPatience), patience.step():
            drawn = reader.read(page, LONGEST_PAGE)
            read = ReadPage(page_text(drawn), drawn.pictures)
        yield read
        count += 1


def _next(pages: Iterator[PDFPage], patience: Patience, is_first: bool) -> PDFPage | None:
    """What stands before the damage in a document can still be read."""
    try:
        with patience.step():
            return next(pages, None)
    except (Exception, OutOfPatience) as error:
        if not is_first:
            return None
        raise Failure(_reason(error)) from error


def _reason(error: BaseException) -> str:
    if isinstance(error, PDFEncryptionError):
        return "the file is encrypted and opens only with its password"
    if isinstance(error, OutOfPatience):
        return "the file takes too long to read"
    return "the file is damaged or no PDF document"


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
