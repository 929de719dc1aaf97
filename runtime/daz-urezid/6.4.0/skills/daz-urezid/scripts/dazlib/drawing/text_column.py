"""Texts that a page writes line by line, joined to the lists and paragraphs that they form.

Only what is plain is joined. A column of labels, of which each belongs to something beside it, stays as it is drawn.
"""
from collections.abc import Iterator, Sequence

from .drawn_mark import with_marks
from .geometry import Box, union
from .items import Item, Label, SetLine, TextBox, seen
from .list_item import passages_of
from .text_setting import Passage, set_text
from .text_wrap import LONG_SQUARES, fills, flow

MOST_SIBLINGS = 500
"""More things than this in one group are no work of a person."""
FARTHEST, TIGHTEST = 4.0, 0.9
"""The step between two texts of a column, in font sizes."""
WIDEST_PITCH = 1.9
"""Lines of a paragraph never stand further apart."""
EVEN = 2.5
"""By how many pixels steps may differ that are meant to be equal."""
WIDER = 1.35
"""By how much a gap must exceed the others to end a list."""
CLOSE, SHORTEST = 1.5, 9.0
"""Lines that stand closer than rows of a list do may be short and still be one text."""
HEADING = 28.0
"""From this size on, in pixels, short lines may be one text."""


def joined(siblings: Sequence[Item]) -> list[Item]:
    """The things of a group, with those texts in one box that plainly are one."""
    if len(siblings) > MOST_SIBLINGS:
        return list(siblings)
    for together, text in [*_marked_lists(siblings), *_joins(siblings)]:
        siblings = _replaced(siblings, together, text)
    return list(siblings)


def unclear(siblings: Sequence[Item]) -> Iterator[list[TextBox]]:
    """Texts that stand below each other like the lines of one, but may as well be texts of their own."""
    for column in _columns(siblings) if len(siblings) <= MOST_SIBLINGS else ():
        steps = [below.setting[0].y - above.setting[-1].y for above, below in zip(column, column[1:])]
        is_tight = len(steps) > 1 and max(steps) <= WIDEST_PITCH * column[0].setting[0].size
        if is_tight and max(steps) - min(steps) <= EVEN and _is_alone(column, siblings):
            yield column


def _replaced(siblings: Sequence[Item], old: Sequence[Item], new: TextBox) -> Sequence[Item]:
    places = {id(item) for item in old}
    first = next((item for item in siblings if id(item) in places and isinstance(item, TextBox)), None)
    if sum(id(item) in places for item in siblings) < len(places):
        # Some of them belong to another text by now.
        return siblings
    return [new if item is first else item for item in siblings if item is first or id(item) not in places]


def _marked_lists(siblings: Sequence[Item]) -> Iterator[tuple[list[Item], TextBox]]:
    """Lists whose marks are things of their own. Marks in several colours are a legend."""
    marked = list(with_marks(siblings))
    apart = {id(mark) for _, mark, _ in marked}
    whole = {id(text): new for text, _, new in marked}
    parts = {id(new): [text, mark] for text, mark, new in marked}
    written = [whole.get(id(item), item) for item in siblings if id(item) not in apart]
    for together, text in _joins(written) if marked else ():
        bullets = [paragraph.bullet for paragraph in text.paragraphs]
        if all(bullets) and len({bullet.run.paint for bullet in bullets}) == 1:
            yield [part for item in together for part in parts.get(id(item), [item])], text


def _joins(siblings: Sequence[Item]) -> Iterator[tuple[list[TextBox], TextBox]]:
    """Texts that belong together, with the one that they form."""
    for column in _columns(siblings):
        for part in _parts(column) if len(column) > 1 else ():
            if len(part) > 1 and (text := _text(part)) and _is_alone(part, siblings):
                yield part, text


def _columns(siblings: Sequence[Item]) -> Iterator[list[TextBox]]:
    """Texts of one look that follow below each other."""
    column: list[TextBox] = []
    for item in siblings:
        if not isinstance(item, TextBox):
            continue
        if column and not _follows(column, item):
            yield column
            column = []
        if item.setting and not item.label.placeholder:
            column.append(item)
    if column:
        yield column


def _follows(column: Sequence[TextBox], text: TextBox) -> bool:
    if not text.setting or text.label.placeholder or text.label.link != column[0].label.link:
        return False
    above, line, first = column[-1].setting[-1], text.setting[0], column[0].setting[0]
    step = line.y - above.y
    indent = line.x - first.x
    deepest = 2.5 * line.size if line.anchor == "start" else 0.5
    return (
        line.anchor == first.anchor
        and -0.5 <= indent <= deepest
        and TIGHTEST * line.size < step < FARTHEST * line.size
        and _look(above) == _look(line)
    )


def _look(line: SetLine) -> tuple:
    """What most of a line looks like. Its first words may well be bold."""
    run = max(line.runs, key=lambda run: len(run.text))
    return run.latin, round(run.size, 1), run.paint, run.bold, run.italic


def _parts(column: Sequence[TextBox]) -> Iterator[list[TextBox]]:
    """Lists, and what stands between them. A list ends at a wider gap."""
    passages = passages_of([line for text in column for line in text.setting])
    listed = iter([bool(passage.bullet) for passage in passages for _ in passage.lines])
    kinds = [[next(listed) for _ in text.setting][0] for text in column]
    steps = [below.setting[0].y - above.setting[-1].y for above, below in zip(column, column[1:])]
    part = [column[0]]
    for text, kind, above, step in zip(column[1:], kinds[1:], kinds, steps):
        if kind != above or kind and step > min(steps) * WIDER + EVEN:
            yield part
            part = []
        part.append(text)
    yield part


def _is_alone(column: Sequence[TextBox], siblings: Sequence[Item]) -> bool:
    """Whether nothing lies between the texts or belongs to single ones of them, such as an icon or a value."""
    room = union(text.ink for text in column)
    rows = [text.setting[0].y - 0.35 * text.setting[0].size for text in column]
    size, look = column[0].setting[0].size, _look(column[0].setting[0])
    beside: set[int] = set()
    own = set(map(id, column))
    for other in siblings:
        if id(other) in own:
            continue
        place = seen(other)
        if place.contains(room, 1.0):
            continue
        # Lines have no height of their own.
        if place.grown(0.5).overlap(room):
            return False
        if isinstance(other, TextBox) and other.setting and _look(other.setting[0]) == look:
            # A column of the same look is a neighbour of all and not of a single one.
            continue
        beside.update(at for at, row in enumerate(rows) if place.height < 3 * size and _is_level(place, row, size))
    return len(beside) < 2


def _is_level(place: Box, row: float, size: float) -> bool:
    return abs(place.center[1] - row) < 0.6 * size


def _text(column: Sequence[TextBox]) -> TextBox | None:
    lines = [line for text in column for line in text.setting]
    passages = passages_of(lines)
    if all(passage.bullet for passage in passages):
        return _set(column, passages, flow(passages, False)) if _is_even(passages) else None
    if not _is_running_text(lines):
        return None
    passages = passages_of(lines, _paragraph_starts(column))
    is_written = all(len(text.setting) > 1 for text in column)
    room = flow(passages, apart=not is_written)
    of_several = [passage for passage in passages if len(passage.lines) > 1]
    is_plain = all(passage.flows for passage in of_several) and 2 * len(of_several) >= len(passages)
    return _set(column, passages, room) if room and is_plain else None


def _is_even(passages: Sequence[Passage]) -> bool:
    steps = [below.lines[0].y - above.lines[-1].y for above, below in zip(passages, passages[1:])]
    return not steps or max(steps) - min(steps) <= EVEN


def _is_running_text(lines: Sequence[SetLine]) -> bool:
    pitch, size = min(below.y - above.y for above, below in zip(lines, lines[1:])), lines[0].size
    longest = max(line.width for line in lines)
    if pitch > WIDEST_PITCH * size:
        return False
    return longest >= (SHORTEST if pitch <= CLOSE * size else LONG_SQUARES) * size or size >= HEADING


def _paragraph_starts(column: Sequence[TextBox]) -> frozenset[int]:
    """The lines that begin a paragraph: where the page has written one, and after gaps and lines that aren't full."""
    lines = [line for text in column for line in text.setting]
    pitch = min(below.y - above.y for above, below in zip(lines, lines[1:]))
    longest = max(line.width for line in lines)
    starts, at = set(), 0
    for above, text in zip(column, column[1:]):
        at += len(above.setting)
        last, line = above.setting[-1], text.setting[0]
        is_written = len(above.setting) > 1 or len(text.setting) > 1
        if is_written or line.y - last.y > pitch + EVEN or not fills(last, line, longest):
            starts.add(at)
    return frozenset(starts)


def _set(column: Sequence[TextBox], passages: Sequence[Passage], room: float | None) -> TextBox:
    descriptions = (text.label.description for text in column)
    return set_text(
        Label(_name(column), " ".join(filter(None, descriptions)), column[0].label.link), passages, room=room
    )


def _name(column: Sequence[TextBox]) -> str:
    """What the names of the texts have in common, such as "point" of "point-1" and "point-2"."""
    names = [text.label.name for text in column]
    stems = {name.rstrip("0123456789").rstrip("-_. ") for name in names}
    return (stems.pop() if len(stems) == 1 else "") or names[0]
