"""Words that belong to the deck and not to its look. A finished template may hold none of them."""
import re
from collections import Counter
from collections.abc import Iterator, Sequence

from ..fonts import EAST_ASIAN
from ..reading.deck import Slide

FEWEST_LETTERS, FEWEST_CHINESE = 8, 4
"""Shorter texts, such as "100%", also stand in the markup of any page."""
_word = re.compile(r"[^\W\d_]{2,}")


def own_words(slides: Sequence[Slide]) -> list[list[str]]:
    """The texts of each slide. What stands on many of them, such as a company's name, belongs to the look."""
    found = [list(dict.fromkeys(text for text in _texts(slide) if _is_telling(text))) for slide in slides]
    counts = Counter(text for texts in found for text in texts)
    most = max(1, len(slides) // 3)
    return [[text for text in texts if counts[text] <= most] for texts in found]


def notes_of(slide: Slide) -> list[str]:
    return [line for line in map(_plain, slide.notes.split("\n")) if _is_telling(line)]


def _texts(slide: Slide) -> Iterator[str]:
    for thing in slide.objects:
        bodies = [thing.text, *thing.diagram, *(cell.body for cell in (thing.table.cells if thing.table else ()))]
        for body in filter(None, bodies):
            for paragraph in body.paragraphs:
                yield from map(_plain, paragraph.text.split("\n"))
        if thing.chart:
            yield from (thing.chart.title, *thing.chart.categories, *(series.name for series in thing.chart.series))


def _plain(text: str) -> str:
    return " ".join(text.split())


def _is_telling(text: str) -> bool:
    is_long = len(text) >= FEWEST_LETTERS and len(_word.findall(text)) > 1
    return is_long or len(EAST_ASIAN.findall(text)) >= FEWEST_CHINESE
