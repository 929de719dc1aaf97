"""Page numbers that are typed, not counted.

On a slide they become fields, which follow when slides are moved. Whoever compares texts leaves typed ones out too.
"""
import re
from collections import Counter
from collections.abc import Sequence

LOWEST = 0.92
"""From this share of the page on, downwards, stands what repeats on every page."""
SAME_ROW = 4.0
"""How far apart in pixels the middles of texts in one row may be."""

_number = re.compile(
    r"(?:(?:page|seite|p\.|第)\s*|[-–—]\s*)?0*([0-9]{1,3})(?:\s*(?:/|\||of|von|共)\s*[0-9]{1,3}|\s*[-–—]|\s*页)?", re.I
).fullmatch
_digits = re.compile("[0-9]+").search


def typed_number(text: str, page: int, middle: float) -> slice | None:
    """Where in `text` the number of the page stands, if it is nothing else; its `middle` is a share of the height."""
    found = _number(text.strip()) if middle >= LOWEST else None
    return number_in(text) if found and int(found[1]) == page else None


def page_numbers(texts: Sequence[tuple[str, float]], page: int, height: float) -> list[int]:
    """Which of the texts are the number of the page, each given with its middle in pixels from the top.

    Beside others of its kind a number is a label of a scale.
    """
    rows = Counter(round(middle / SAME_ROW) for text, middle in texts if text.strip()[:4].isdigit())
    return [
        at
        for at, (text, middle) in enumerate(texts)
        if typed_number(text, page, middle / height) and rows[round(middle / SAME_ROW)] <= 1
    ]


def number_in(text: str) -> slice | None:
    found = _digits(text)
    return slice(*found.span()) if found else None
