"""A deck as Markdown: what each slide says."""
from collections import Counter
from collections.abc import Iterator
from contextlib import suppress
from pathlib import Path

from ..reading.deck import DamagedDeck, Deck, Slide, SlideObject, TextBody, read_deck
from ..reading.sheet import SMALL, TITLES
from .chart_table import chart_table
from .markdown import document, heading, picture, plain, table
from .picture_folder import PictureFolder

COVERING = 0.85
"""Pictures that take more of a slide are its background, when words stand on them."""


def deck_to_markdown(path: Path, folder: PictureFolder) -> str:
    deck = read_deck(path)
    slides = list(deck.slides)
    times = Counter(thing.picture.part for slide in slides for thing in slide.objects if thing.picture)
    ornaments = {part for part, count in times.items() if count > 1 or not part}
    return document(block for slide in slides for block in _slide(deck, slide, folder, ornaments))


def _slide(deck: Deck, slide: Slide, folder: PictureFolder, ornaments: set[str]) -> Iterator[str]:
    blocks = [block for thing in slide.objects for block in _written(thing, slide.title)]
    for thing in slide.objects:
        if thing.picture and thing.picture.part not in ornaments and not _is_ground(deck, slide, thing):
            saved = folder.save(lambda part=thing.picture.part: deck.package.read(part))
            blocks.append(picture(thing.description or slide.title, saved) if saved else "")
    notes = slide.notes
    if not (blocks or notes or slide.title):
        return
    hidden = " (hidden)" if slide.is_hidden else ""
    yield heading(2, f"{slide.title or f'Slide {slide.number}'}{hidden}")
    yield from blocks
    if notes:
        yield plain(f"Notes: {notes}")


def _written(thing: SlideObject, title: str) -> Iterator[str]:
    if thing.placeholder in SMALL:
        return
    if thing.table:
        yield table([[cell.text for cell in row] for row in thing.table.rows])
    elif thing.chart:
        with suppress(DamagedDeck):
            yield from chart_table(thing.chart)
    for body in (thing.text, *thing.diagram):
        if body and not (thing.placeholder in TITLES and " ".join(body.text.split()) == title):
            yield _text(body)


def _text(body: TextBody) -> str:
    """Items of lists keep their levels. Their numbers are counted anew, since Markdown does that by itself."""
    lines = []
    for paragraph in body.paragraphs:
        text = "\n".join(" ".join(line.split()) for line in paragraph.text.split("\n")).strip()
        if text:
            mark = "1. " if paragraph.numbering else "- " if paragraph.bullet else ""
            indent = "  " * paragraph.level if mark else ""
            lines.append(f"{indent}{mark}" + plain(text).replace("\n", f"\n{indent}{' ' * len(mark)}"))
    return "\n".join(lines)


def _is_ground(deck: Deck, slide: Slide, thing: SlideObject) -> bool:
    box = thing.frame.bounds if thing.frame else None
    is_large = box is not None and box.width * box.height > COVERING * deck.width * deck.height
    return is_large and any(other.text and other.text.text.strip() for other in slide.objects)
