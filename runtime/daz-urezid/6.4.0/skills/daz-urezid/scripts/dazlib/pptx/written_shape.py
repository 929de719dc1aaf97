"""Texts in the middle of a shape, such as the words on a button: people write them into the shape itself."""
from collections.abc import Iterable, Sequence
from dataclasses import replace

from ..drawing.geometry import Box
from ..drawing.items import Group, Item, Outline, Preset, Shape, TextBox, runs, seen
from ..drawing.text_setting import Passage, set_text

MOST_SIBLINGS = 500
ON_CENTER = 1.0
"""By how many pixels a text may stand beside the middle."""
OFF_LINE = 0.3
"""The same above or below it, in font sizes: the shape's margins make up for that."""
MOST_TEXTS = 3
FORMS = ("rect", "roundRect", "ellipse")


def written(items: Sequence[Item], apart: Iterable[int] = ()) -> list[Item]:
    """The things with such texts in their shapes. Those `apart`, by identity, stay things of their own."""
    apart = set(apart)
    return _written([_written_group(item, apart) for item in items], apart)


def _written_group(item: Item, apart: set[int]) -> Item:
    if not isinstance(item, Group):
        return item
    children = written(item.children, apart)
    if len(children) == 1 and isinstance(children[0], Shape) and children[0].text:
        # The group stood for the whole, and so does the shape now.
        return replace(children[0], label=item.label)
    return Group(item.label, children)


def _written(siblings: Sequence[Item], apart: set[int]) -> list[Item]:
    if len(siblings) > MOST_SIBLINGS:
        return list(siblings)
    shapes: dict[int, Shape] = {}
    taken: set[int] = set()
    places = [seen(item) for item in siblings]
    for at, shape in enumerate(siblings):
        if not isinstance(shape, Shape) or id(shape) in apart or not _is_form(shape):
            continue
        above = [i for i in range(at + 1, len(siblings)) if shape.frame.box.overlap(places[i])]
        texts = [siblings[i] for i in above]
        if texts and all(id(text) not in apart and _is_label(text, shape) for text in texts):
            text = texts[0] if len(texts) == 1 else _together(texts)
            if text and _is_in_middle(text, shape):
                shapes[at] = replace(shape, text=text)
                taken.update(above)
    return [shapes.get(at, item) for at, item in enumerate(siblings) if at not in taken]


def _is_form(shape: Shape) -> bool:
    is_known = isinstance(shape.geometry, Outline) or shape.geometry.name in FORMS
    return is_known and bool(shape.fill) and not shape.frame.turn and not shape.label.link


def _is_label(text: Item, shape: Shape) -> bool:
    """Whether something is a text on the middle axis of the shape."""
    if not isinstance(text, TextBox) or text.frame.turn or text.vertical or text.curve or text.label.link:
        return False
    words, box = text.frame.box, shape.frame.box
    is_centered = text.paragraphs[0].align == "middle" and abs(box.center[0] - words.center[0]) <= ON_CENTER
    return is_centered and words.width <= box.width and not (text.wraps and shape.geometry == Preset("ellipse"))


def _is_in_middle(text: TextBox, shape: Shape) -> bool:
    words, box = text.frame.box, shape.frame.box
    size = max(run.size for run in runs(text))
    return words.height <= box.height and abs(words.center[1] - box.center[1]) <= OFF_LINE * size


def _together(texts: Sequence[TextBox]) -> TextBox | None:
    """Texts below each other as the paragraphs of one, unless they have become paragraphs already."""
    lines = [text.setting for text in texts]
    if len(texts) > MOST_TEXTS or not all(lines) or any(b[0].y <= a[-1].y for a, b in zip(lines, lines[1:])):
        return None
    return set_text(texts[0].label, [Passage(list(own)) for own in lines])


def margins(shape: Box, text: TextBox) -> tuple[float, float, float, float]:
    """Left, top, right and bottom: they put the text exactly where it stands on the page."""
    words = text.frame.box
    aside = max(0.0, (shape.width - words.width) / 2) if text.wraps else 0.0
    down = 2 * (words.center[1] - shape.center[1])
    return aside, max(0.0, down), aside, max(0.0, -down)
