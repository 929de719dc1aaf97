"""Lines that go through a whole document, such as its name, the date of printing and the numbers of its pages."""
import re
from collections import Counter
from collections.abc import Sequence
from typing import NamedTuple

from .phrases import Phrase
from .reading_order import rows

FEWEST_PAGES = 3
SHARE_OF_PAGES = 0.4
"""Left and right pages often have lines of their own."""
MARGIN = 0.14
"""The part of a page's height, at each end, where such lines stand."""
_digits = re.compile(r"[0-9]+|\b[ivxlc]+\b")


class _Running(NamedTuple):
    words: str
    height: int


def without_running_lines(pages: Sequence[tuple[float, list[Phrase]]]) -> list[list[Phrase]]:
    """The phrases of each page, given with its height.

    A running line that says something stays where it is last seen.
    """
    marked = [dict(_at_the_ends(height, phrases)) for height, phrases in pages]
    counts = Counter(line for found in marked for line in set(found.values()))
    fewest = max(FEWEST_PAGES, SHARE_OF_PAGES * len(pages))
    last = {line: at for at, found in enumerate(marked) for line in found.values()}
    return [
        [
            phrase
            for phrase in phrases
            if (line := found.get(phrase)) is None
            or counts[line] < (FEWEST_PAGES if line.words == "#" else fewest)
            or (last[line] == at and any(map(str.isalpha, line.words)))
        ]
        for at, ((_, phrases), found) in enumerate(zip(pages, marked))
    ]


def _at_the_ends(height: float, phrases: list[Phrase]):
    outer = [phrase for phrase in phrases if not MARGIN * height < phrase.base < (1 - MARGIN) * height]
    for row in rows(outer):
        line = _Running(_digits.sub("#", " ".join(phrase.text for phrase in row)), round(row[0].base / 4))
        yield from ((phrase, line) for phrase in row)
