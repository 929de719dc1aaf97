"""Lines that begin with a typed mark, as items of a list."""
from collections.abc import Sequence

from ..list_mark import ListMark, list_marks
from .items import Bullet, SetLine
from .text_setting import Passage, same_paragraph
from .line_break import width_of
from .text_wrap import reads_on

NARROWEST = 0.25
"""The least room between a mark and its text, in font sizes: a wider mark would push the text aside."""
NARROW = str.maketrans("（）．、", "()..")
"""Office programs write numbers with narrow signs."""
ALIGNED = 0.4
"""How far a line may stand from the text above and still belong to it."""
SAME_MARGIN, SAME_LEVEL = 0.15, 0.5


def passages_of(lines: Sequence[SetLine], breaks: frozenset[int] = frozenset()) -> list[Passage]:
    """The paragraphs that lines of one column form. `breaks` are lines that are known to begin one."""
    marks = list_marks([line.text for line in lines]) if lines[0].anchor == "start" else {}
    passages: list[Passage] = []
    for at, line in enumerate(lines):
        if mark := marks.get(at):
            passages.append(_item(line, mark))
        elif not passages or at in breaks or line.begins_paragraph or not _continues(passages[-1], line):
            passages.append(Passage([line]))
        else:
            passages[-1].lines.append(line)
    return _listed(passages)


def _continues(passage: Passage, line: SetLine) -> bool:
    if not same_paragraph(passage.lines, line):
        return False
    if len(passage.lines) > 1 or not passage.bullet:
        return True
    return abs(line.x - passage.lines[0].x) < ALIGNED * line.size or reads_on(passage.lines[0], line)


def _item(line: SetLine, mark: ListMark) -> Passage:
    """A line without its mark, which stands in the margin instead."""
    left, runs, hang = mark.length, list(line.runs), 0.0
    owner = runs[0]
    while left:
        run = runs.pop(0)
        taken = min(left, len(run.text))
        hang += width_of(run, run.text[:taken])
        owner = run if mark.text[0] in run.text[:taken] else owner
        left -= taken
        if taken < len(run.text):
            runs.insert(0, run.with_text(run.text[taken:]))
    bullet = Bullet(mark.text, owner, mark.scheme, mark.number)
    rest = line._replace(runs=runs, x=line.x + hang, width=line.width - hang)
    least = width_of(owner, mark.text.translate(NARROW)) + NARROWEST * line.size
    # A mark that stands too near moves a little into the margin.
    return Passage([rest], bullet, max(hang, min(least, hang + 0.2 * line.size)))


def _listed(passages: list[Passage]) -> list[Passage]:
    """Gives the items of a list one margin for each level, and the number with which it begins to count."""
    last: dict[int, tuple[Passage, int]] = {}
    margins: list[float] = []
    for passage in passages:
        if not passage.bullet:
            last, margins = {}, []
            continue
        left, size = passage.left, passage.lines[0].size
        margins = [margin for margin in margins if margin < left - SAME_LEVEL * size] + [left]
        passage.level = len(margins) - 1
        last = {level: item for level, item in last.items() if level <= passage.level}
        above, count = last.get(passage.level, (None, 0))
        last[passage.level] = passage, _continue(above, passage, count) if above else 0
    return passages


def _continue(above: Passage, passage: Passage, count: int) -> int:
    """Takes over margin and numbering from the item above. Gives how many numbers lie behind the first of the list."""
    if abs(above.hang - passage.hang) < SAME_MARGIN * passage.lines[0].size:
        first = passage.lines[0]
        passage.lines[0] = first._replace(x=first.x + above.hang - passage.hang)
        passage.hang = above.hang
    start, own = above.bullet, passage.bullet
    if own.scheme and own.scheme == start.scheme and start.start + count + 1 == own.start:
        passage.bullet = own._replace(start=start.start)
        return count + 1
    return 0
