"""Whether text stands out from what lies behind it."""
from collections import defaultdict
from collections.abc import Callable, Iterator, Sequence

from ..drawing.items import Item, Outline, Run, Shape, TextBox, runs, seen
from ..issue import Issue
from ..svg.color import WHITE, Color, mix
from .page import CheckedPage
from .wording import and_others, quoted

LARGE, LARGE_BOLD = 24.0, 18.6
"""From these sizes on, in pixels, text is large; bold text sooner."""
LEAST, LEAST_FOR_LARGE = 4.5, 3.0
MIDDLE = 0.18
"""The luminance on which black and white letters stand out equally."""
UNREADABLE = 1.5
"""Brand colours and greys often have a contrast of 2 or 3, and are wanted. Below this, no word can be made out."""
FAINT = 0.3
"""Letters that are more transparent than this are decoration."""
ALIKE = 12
"""Colours whose channels differ by no more look the same. Pale ornaments differ more from their page."""
MOST_ITEMS = 2000


def is_legible(page: CheckedPage) -> Iterator[Issue]:
    return _hard_to_read(page, lambda run, letters, ground: contrast_of(letters, ground) < _least(run))


def shows_its_words(page: CheckedPage) -> Iterator[Issue]:
    """Tells only of words that nobody can read, such as white on white."""
    return _hard_to_read(page, _is_lost)


def _hard_to_read(page: CheckedPage, is_fault: Callable[[Run, Color, Color], bool]) -> Iterator[Issue]:
    items = list(page.drawing.leaves)
    faults: dict[tuple[Color, Color], list[str]] = defaultdict(list)
    for at, text in enumerate(items[:MOST_ITEMS]):
        if isinstance(text, TextBox) and (ground := _ground(items[:at], text)):
            for run in runs(text):
                if (letters := _letters(run, ground)) and is_fault(run, letters, ground):
                    faults[letters, ground].append(quoted(run.text))
    for (letters, ground), texts in faults.items():
        contrast = contrast_of(letters, ground)
        better = "darker" if ground.luminance > MIDDLE else "lighter"
        yield Issue(f"text {and_others(texts)} has contrast {contrast:.1f} on its background #{ground.rgb}:"
                    f" make it {better}", "contrast",
                    unreadable=f"#{letters.rgb} on #{ground.rgb}" if contrast < UNREADABLE else None)


def _ground(behind: Sequence[Item], text: TextBox) -> Color | None:
    """The colour behind a text, if that is one plain shape or the empty slide."""
    place = seen(text)
    for item in reversed(behind):
        if isinstance(item, TextBox) or isinstance(item, Shape) and not item.fill or not item.bounds.overlap(place):
            continue
        is_plain = isinstance(item, Shape) and isinstance(item.fill, Color) and not isinstance(item.geometry, Outline)
        slack = 0.4 * text.paragraphs[0].lines[0][0].size
        return item.fill if is_plain and item.fill.alpha > 0.99 and item.bounds.contains(place, slack) else None
    return WHITE


def _letters(run: Run, ground: Color) -> Color | None:
    """The colour in which letters are seen, unless they are a gradient, blank or decoration."""
    if not isinstance(run.paint, Color) or run.paint.alpha < FAINT or run.text.isspace():
        return None
    return mix(ground, run.paint, run.paint.alpha)


def _least(run: Run) -> float:
    return LEAST_FOR_LARGE if run.size >= (LARGE_BOLD if run.bold else LARGE) else LEAST


def _is_lost(run: Run, letters: Color, ground: Color) -> bool:
    """An outline or a shadow shows letters on any background."""
    is_alike = all(abs(one - other) <= ALIKE for one, other in zip(letters.channels, ground.channels))
    return is_alike and not run.outline and not run.effects


def contrast_of(first: Color, second: Color) -> float:
    dark, light = sorted((first.luminance, second.luminance))
    return (light + 0.05) / (dark + 0.05)
