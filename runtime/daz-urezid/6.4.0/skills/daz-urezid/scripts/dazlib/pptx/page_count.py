"""Page numbers that follow when slides are moved."""
from collections.abc import Sequence
from dataclasses import replace

from ..drawing.geometry import Box
from ..drawing.items import ANCHORS, Item, Run, TextBox, leaves
from ..drawing.text_setting import widen
from ..page_number import number_in, page_numbers
from .placeholder import KINDS

NUMBER = "sldNum"
ROOM = 64.0
"""The width of a number's box in pixels: the same whatever its digits, so that all slides can follow their layout."""


def count_page(items: Sequence[Item], page: int, height: float) -> None:
    """Turns the number of a page into a field: where the page marks it, else where it plainly is one."""
    texts = [item for item in leaves(list(items)) if isinstance(item, TextBox) and len(item.paragraphs) == 1]
    marked = [text for text in texts if KINDS.get(text.label.placeholder) == NUMBER]
    for text in marked or _typed(texts, page, height):
        if place := number_in(text.text):
            text.paragraphs[0].lines = [_counted(line, page, place) for line in text.paragraphs[0].lines[:1]]
            text.label = replace(text.label, placeholder=NUMBER)
            widen(text, _room(text))


def _room(text: TextBox) -> Box:
    box = text.frame.box
    before = ANCHORS[text.paragraphs[0].align]
    return Box(box.x - before * (ROOM - box.width), box.y, max(ROOM, box.width), box.height)


def _typed(texts: Sequence[TextBox], page: int, height: float) -> list[TextBox]:
    """The one text that is the page's number."""
    numbers = page_numbers([(text.text, text.bounds.center[1]) for text in texts], page, height)
    found = [texts[at] for at in numbers if not texts[at].label.placeholder]
    return found if len(found) == 1 else []


def _counted(line: Sequence[Run], page: int, place: slice) -> list[Run]:
    """A line in which the characters at `place` are counted anew."""
    runs, at = [], 0
    for run in line:
        start, stop = (max(0, min(len(run.text), edge - at)) for edge in (place.start, place.stop))
        parts = (run.text[:start], False), (str(page) if start < stop else "", True), (run.text[stop:], False)
        runs += [replace(run, text=text, is_page_number=counted) for text, counted in parts if text]
        at += len(run.text)
    return runs
