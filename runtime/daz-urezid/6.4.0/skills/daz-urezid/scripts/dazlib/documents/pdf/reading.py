"""A PDF document as Markdown."""
import logging
import time
from collections.abc import Iterator
from itertools import groupby
from pathlib import Path
from typing import BinaryIO, NamedTuple

from pdfminer.pdfdocument import PDFDocument, PDFEncryptionError
from pdfminer.pdfpage import PDFPage
from pdfminer.pdfparser import PDFParser

from ...command import Failure
from ..markdown import document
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
MOST_LATE_PAGES = 3


class ReadPage(NamedTuple):
    text: PageText
    pictures: list[Picture]


def pdf_to_markdown(path: Path, folder: PictureFolder | None) -> str:
    # The reader complains about each small fault that it mends.
    logging.disable()
    use_whole_maps()
    with path.open("rb") as file:
        pages = list(_pages(file))
        if not any(page.text.phrases for page in pages):
            raise Failure("no readable text: the pages are pictures or empty")
        flow = list(_flow([page.text for page in pages]))
        if folder:
            flow = illustrated(flow, [page.pictures for page in pages], folder)
    return document([*(block.markdown for block in flow), *_remarks(pages)])


def _pages(file: BinaryIO) -> Iterator[ReadPage]:
    reader = PageReader()
    late = count = 0
    try:
        for page in PDFPage.create_pages(PDFDocument(PDFParser(file))):
            if count > MOST_PAGES or late > MOST_LATE_PAGES:
                return
            start = time.monotonic()
            drawn = reader.read(page, LONGEST_PAGE)
            yield ReadPage(page_text(drawn), drawn.pictures)
            late += time.monotonic() - start > LONGEST_PAGE
            count += 1
    except PDFEncryptionError as error:
        raise Failure("the file is encrypted and opens only with its password") from error
    except MemoryError:
        raise
    except Exception as error:
        # What stands before the damage can still be read.
        if not count:
            raise Failure("the file is damaged or no PDF document") from error


def _flow(texts: list[PageText]) -> Iterator[Block]:
    pages = without_running_lines([(text.height, text.phrases) for text in texts])
    style = Style.of([phrase for phrases in pages for phrase in phrases])
    for number, (phrases, text) in enumerate(zip(pages, texts)):
        for rows in regions(phrases):
            yield from blocks(number, rows, style)
        yield from blocks(number, [[phrase] for phrase in text.asides], style)


def _remarks(pages: list[ReadPage]) -> Iterator[str]:
    """What the text can't show of the document."""
    unread = [number for number, page in enumerate(pages, 1) if page.pictures and not page.text.phrases]
    if unread:
        yield f"(Without text, since they are pictures: pages {_ranges(unread)}.)"
    if len(pages) > MOST_PAGES:
        yield f"(The document is longer: this is the text of its first {MOST_PAGES} pages.)"


def _ranges(numbers: list[int]) -> str:
    runs = [[n for _, n in run] for _, run in groupby(enumerate(numbers), key=lambda item: item[1] - item[0])]
    return ", ".join(f"{run[0]}–{run[-1]}" if len(run) > 1 else str(run[0]) for run in runs)
