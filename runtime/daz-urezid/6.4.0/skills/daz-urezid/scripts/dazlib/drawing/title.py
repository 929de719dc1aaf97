"""Finds the text that is the title of a page: office programs name slides by it, and screen readers read it first."""
import math
import re
from collections import Counter
from collections.abc import Sequence
from dataclasses import replace

from ..fonts import EAST_ASIAN
from .geometry import Box
from .items import ANCHORS, Item, Shape, TextBox, leaves, runs, seen
from .paint import main_color
from .text_setting import widen

TITLE, SUBTITLE = "title", "subtitle"
TITLES = (TITLE, "ctrTitle")
HEAD = 0.3
"""The share of a page in which headings usually stand."""
LARGER = 1.08
"""How much larger than all other texts a title is."""
STANDING_OUT = 1.25
"""The same for one that stands elsewhere on the page."""
SMALLEST = 18.0
LONGEST, LONGEST_SQUARES = 140, 60
FAINT = 0.3
GAP = 16.0
MARGIN = 0.05

_named = re.compile(r"(?:page|slide|main)?[-_]?(?:title|heading|headline)", re.I).fullmatch
_letter = re.compile(r"[^\W\d_]")


def mark_title(items: Sequence[Item], page: Box, is_opening: bool) -> bool:
    """Marks the title unless the page has done so, and says whether there is one.

    `is_opening` pages, such as covers, set their title anywhere.
    """
    things = list(leaves(list(items)))
    texts = [item for item in things if isinstance(item, TextBox) and not item.frame.turn and not item.vertical]
    title = next((text for text in texts if text.label.placeholder in TITLES), None) or _title(texts, page, is_opening)
    if not title:
        return False
    title.label = replace(title.label, placeholder=title.label.placeholder or TITLE)
    if is_opening and (subtitle := _subtitle(title, texts)):
        subtitle.label = replace(subtitle.label, placeholder=SUBTITLE)
    _widen(title, things, page)
    return True


def _subtitle(title: TextBox, texts: Sequence[TextBox]) -> TextBox | None:
    """The text that stands right below the title as its next line would."""
    if any(text.label.placeholder in (SUBTITLE, "subTitle") for text in texts):
        return None
    below = [text for text in texts if text.bounds.y >= title.ink.bottom - 1 and not text.label.placeholder]
    nearest = min(below, key=lambda text: text.bounds.y, default=None)
    align = title.paragraphs[0].align
    if not nearest or nearest.paragraphs[0].align != align or not _has_words(nearest):
        return None
    ends = ANCHORS[align]
    aside = (nearest.ink.x + ends * nearest.ink.width) - (title.ink.x + ends * title.ink.width)
    is_near = nearest.bounds.y - title.ink.bottom < 1.2 * _size(title)
    return nearest if is_near and abs(aside) < 0.2 * _size(title) else None


def _title(texts: Sequence[TextBox], page: Box, is_opening: bool) -> TextBox | None:
    sized = [(_size(text), text) for text in texts if _has_words(text) and not text.label.placeholder]
    named = [text for size, text in sized if _named(text.label.name) and size >= SMALLEST and _is_short(text)]
    if len(named) == 1:
        return named[0]
    head = [(size, text) for size, text in sized if is_opening or text.bounds.center[1] < HEAD * page.height]
    found = _largest(head, LARGER)
    is_larger = found and all(_size(found) >= LARGER * size for size in _usual_sizes(sized, found))
    return found if is_larger else _largest(sized, STANDING_OUT)


def _largest(sized: Sequence[tuple[float, TextBox]], factor: float) -> TextBox | None:
    """The text that is larger than all others by a factor."""
    if not sized:
        return None
    (size, text), *others = sorted(sized, key=lambda each: -each[0])
    if size < SMALLEST or others and size < factor * others[0][0] or not _is_short(text):
        return None
    return text


def _usual_sizes(sized: Sequence[tuple[float, TextBox]], title: TextBox) -> list[float]:
    """The size in which most of the other words are written."""
    letters = Counter()
    for size, text in sized:
        if text is not title:
            letters[size] += len(text.text)
    return [size for size, _ in letters.most_common(1)]


def _size(text: TextBox) -> float:
    return max((run.size for run in runs(text) if not run.text.isspace()), default=0.0)


def _has_words(text: TextBox) -> bool:
    """Whether a text says something. Large numbers and faint ornaments don't count."""
    letters = sum(2 if EAST_ASIAN.match(letter) else 1 for letter in _letter.findall(text.text))
    color = main_color(next(runs(text)).paint)
    return letters >= 4 and bool(color) and color.alpha >= FAINT and 3 * letters > len(text.text.replace(" ", ""))


def _is_short(text: TextBox) -> bool:
    words = text.text
    longest = LONGEST_SQUARES if EAST_ASIAN.search(words) else LONGEST
    return len(words) <= longest and len(text.paragraphs) <= 2 and not any(p.bullet for p in text.paragraphs)


def _widen(title: TextBox, things: Sequence[Item], page: Box) -> None:
    """Lets the title's box reach as far as nothing else stands, so that longer titles find room."""
    own = seen(title)
    holder, left, right = page, -math.inf, math.inf
    for thing in things:
        place = seen(thing)
        if thing is title or place.bottom <= own.y or place.y >= own.bottom:
            continue
        if place.contains(own, 1.0):
            holder = place if isinstance(thing, Shape) and place.width < holder.width else holder
        elif place.x >= own.right:
            right = min(right, place.x - GAP)
        elif place.right <= own.x:
            left = max(left, place.right + GAP)
    if not title.wraps:
        beside = {"start": own.x - holder.x, "end": holder.right - own.right}
        margin = max(0.0, beside.get(title.paragraphs[0].align, MARGIN * holder.width))
        left, right = max(left, holder.x + margin), min(right, holder.right - margin)
        widen(title, Box(left, own.y, right - left, own.height))
