"""Marks of list items that a page draws beside their texts: a dot, or a text that holds nothing but "•" or "1."."""
from collections.abc import Iterator, Sequence
from dataclasses import replace
from typing import NamedTuple

from ..list_mark import is_mark
from ..svg.color import Color
from .geometry import union
from .items import Item, Preset, Run, SetLine, Shape, TextBox
from .line_break import width_of

FARTHEST = 3.0
"""Between the beginnings of mark and text, in font sizes."""
ON_LINE = 0.16
SMALLEST, LARGEST = 0.2, 0.58
"""The diameter of a dot, in font sizes."""


class Glyph(NamedTuple):
    """A round character in Arial, measured in font sizes."""

    text: str
    diameter: float
    margin: float
    """Before the dot."""


SMALL_DOT, LARGE_DOT = Glyph("•", 0.272, 0.039), Glyph("●", 0.432, 0.086)
MIDDLE = 0.33
"""The height of a dot's centre above the line."""


def with_marks(siblings: Sequence[Item]) -> Iterator[tuple[TextBox, Item, TextBox]]:
    """Texts with the mark before each, and a text that begins with that mark."""
    marks = [(*mark.bounds.center, mark) for mark in siblings if _is_mark(mark)]
    apart = {id(mark) for _, _, mark in marks}
    texts = [item for item in siblings if isinstance(item, TextBox) and item.setting and id(item) not in apart]
    for text in texts if marks else ():
        first = text.setting[0]
        left, top = first.x - FARTHEST * first.size, first.y - first.size
        for x, y, mark in marks:
            if left < x < first.x and top < y < first.y and (line := _marked_line(mark, first)):
                yield text, mark, replace(
                    text, setting=(line, *text.setting[1:]), ink=union((text.ink, mark.bounds))
                )
                break


def _is_mark(item: Item) -> bool:
    if isinstance(item, TextBox):
        return len(item.setting) == 1 and is_mark(item.text)
    return (
        isinstance(item, Shape)
        and item.geometry == Preset("ellipse")
        and isinstance(item.fill, Color)
        and not item.stroke
        and not item.effects
        and abs(item.frame.box.width - item.frame.box.height) < 0.1
    )


def _marked_line(mark: Item, line: SetLine) -> SetLine | None:
    """The line with its mark before it, if that stands where a mark stands."""
    if line.anchor != "start":
        return None
    if isinstance(mark, TextBox):
        own = mark.setting[0]
        x, run, fits = own.left, own.runs[0], abs(own.y - line.y) < 1 and own.size < 1.5 * line.size
    else:
        x, run, fits = _dot(mark, line)
    room = line.x - x
    if not fits or not 0 < room <= FARTHEST * line.size:
        return None
    run = replace(run, spacing=0.0)
    run = replace(run, text=f"{run.text.strip()} ")
    run = replace(run, spacing=(room - width_of(run)) / len(run.text))
    return line._replace(runs=[run, *line.runs], x=x, width=line.width + room)


def _dot(shape: Shape, line: SetLine) -> tuple[float, Run, bool]:
    box, letters = shape.frame.box, line.runs[0]
    diameter = box.width / line.size
    glyph = SMALL_DOT if diameter < (SMALL_DOT.diameter + LARGE_DOT.diameter) / 2 else LARGE_DOT
    run = Run(glyph.text, "Arial", letters.east_asian, line.size, shape.fill)
    height = (line.y - box.center[1]) / line.size
    x = box.center[0] - (glyph.margin + glyph.diameter / 2) * line.size
    return x, run, SMALLEST < diameter < LARGEST and abs(height - MIDDLE) < ON_LINE
