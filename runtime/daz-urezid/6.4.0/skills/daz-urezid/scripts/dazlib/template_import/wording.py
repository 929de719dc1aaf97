"""Words that belong to the deck and not to its look. A finished template may hold none of them."""
import re
from collections import Counter
from collections.abc import Iterator, Sequence
from itertools import chain

from ..fonts import EAST_ASIAN
from ..reading.deck import Slide
from ..reading.slide_object import SlideObject
from ..reading.text import Paragraph

FEWEST_LETTERS, FEWEST_CHINESE = 8, 4
"""Shorter texts, such as "100%", also stand in the markup of any page."""
_word = re.compile(r"[^\W\d_]{2,}")


def own_words(slides: Sequence[Slide]) -> list[list[str]]:
    """The texts of each slide. What stands on many of them, such as a company's name, belongs to the look, and so do the
    names of fonts: no template could ask for one that it may not name."""
    fonts = set(chain.from_iterable(map(_fonts, slides)))
    found = [
        list(dict.fromkeys(text for text in _texts(slide) if _is_telling(text) and text not in fonts))
        for slide in slides
    ]
    counts = Counter(text for texts in found for text in texts)
    most = max(1, len(slides) // 3)
    return [[text for text in texts if counts[text] <= most] for texts in found]


def notes_of(slide: Slide) -> list[str]:
    return [line for line in map(_plain, slide.notes.split("\n")) if _is_telling(line)]


def _texts(slide: Slide) -> Iterator[str]:
    for thing in slide.objects:
        for paragraph in _paragraphs(thing):
            yield from map(_plain, paragraph.text.split("\n"))
        if thing.chart:
            yield from (thing.chart.title, *thing.chart.categories, *(series.name for series in thing.chart.series))


def _paragraphs(thing: SlideObject) -> Iterator[Paragraph]:
    bodies = [thing.text, *thing.diagram, *(cell.body for cell in (thing.table.cells if thing.table else ()))]
    for body in filter(None, bodies):
        yield from body.paragraphs


def _fonts(slide: Slide) -> Iterator[str]:
    for thing in slide.objects:
        for paragraph in _paragraphs(thing):
            for run in paragraph.runs:
                yield from filter(None, (run.latin, run.east_asian))


def _plain(text: str) -> str:
    return " ".join(text.split())


def _is_telling(text: str) -> bool:
    is_long = len(text) >= FEWEST_LETTERS and len(_word.findall(text)) > 1
    return is_long or len(EAST_ASIAN.findall(text)) >= FEWEST_CHINESE
