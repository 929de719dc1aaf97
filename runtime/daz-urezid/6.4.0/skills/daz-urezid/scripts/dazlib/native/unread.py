"""Drawings that don't show their data in a way that can be read: what of them stays, and what look they lend."""
from collections import Counter
from collections.abc import Iterable, Sequence
from dataclasses import replace
from typing import Any, NamedTuple

from ..drawing.geometry import Box, union
from ..drawing.items import Item, Run, Shape, TextBox
from ..drawing.paint import main_color
from ..svg.color import Color
from .chart_drawing import font_of
from .payload import squeezed

SLACK = 8.0
"""By how many pixels a drawing may stand out from the ground behind it."""
SMALLEST = 80.0
"""A table or chart that is less wide or high would show nothing."""
MOST_COMPARISONS = 500_000
THIN = 2.0
"""Narrower lines belong to axes and grids."""


def is_readable(drawn: Sequence[Item], values: int) -> bool:
    """Whether each value can be looked for in the drawing. Larger ones are no work of a person."""
    return len(drawn) * values <= MOST_COMPARISONS


class Unread(NamedTuple):
    box: Box
    """Where the table or chart itself is drawn."""
    behind: list[Item]
    before: list[Item]
    font: Run | None = None
    """Of most of its texts."""
    colors: tuple[Color, ...] = ()
    """Of its marks, in the order in which they are drawn."""

    @property
    def palette(self) -> tuple[Color, ...]:
        """Each colour once."""
        return tuple(dict.fromkeys(self.colors))


class Fitted(NamedTuple):
    """A table or chart in its place, and what of the drawing isn't part of it."""

    box: Box
    content: Any
    behind: list[Item]
    before: list[Item]


def texts_among(drawn: Sequence[Item], words: Iterable[object]) -> list[TextBox]:
    """The drawn texts that say one of the `words`."""
    known = {squeezed(str(word)) for word in words}
    return [item for item in drawn if isinstance(item, TextBox) and squeezed(item.text) in known]


def unread(drawn: Sequence[Item], texts: Iterable[TextBox], bounds: Box) -> Unread:
    """`texts` are those that the table or chart writes itself; what else is written stays on the slide."""
    written = set(map(id, texts))
    whole = union(item.bounds for item in drawn) or bounds
    behind: list[Item] = []
    before: list[Item] = []
    own: list[Item] = []
    for item in drawn:
        if isinstance(item, Shape) and item.fill and item.bounds.grown(SLACK).contains(whole):
            behind.append(item)
        elif isinstance(item, TextBox) and id(item) not in written:
            before.append(item)
        else:
            own.append(item)
    box = union(item.bounds for item in own)
    fonts = Counter(replace(font_of(text), text="") for text in own if isinstance(text, TextBox))
    shapes = [item for item in own if isinstance(item, Shape)]
    paints = (s.fill or (s.stroke.paint if s.stroke and s.stroke.width >= THIN else None) for s in shapes)
    return Unread(
        box if box and min(box.width, box.height) >= SMALLEST else bounds,
        behind,
        before,
        fonts.most_common(1)[0][0] if fonts else None,
        tuple(color for paint in paints if (color := main_color(paint))),
    )
