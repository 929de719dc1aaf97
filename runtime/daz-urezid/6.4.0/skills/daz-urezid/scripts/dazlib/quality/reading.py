"""What office programs need to know of texts beyond their look: which is the title, and which lines are one text."""
from collections.abc import Iterator, Sequence

from ..drawing.items import Group, Item, TextBox
from ..drawing.text_column import unclear
from ..drawing.title import TITLES
from ..issue import Issue, recommendation
from .page import CheckedPage
from .wording import and_others, quoted

FEWEST = 3
"""A page with fewer texts may well do without a title."""


def names_its_title(page: CheckedPage) -> Iterator[Issue]:
    texts = [item for item in page.drawing.leaves if isinstance(item, TextBox)]
    if len(texts) >= FEWEST and all(text.label.placeholder not in TITLES for text in texts):
        yield recommendation('no text is plainly the title: write data-pptx-placeholder="title" on the <g> around it')


def writes_whole_texts(page: CheckedPage) -> Iterator[Issue]:
    for texts in _unclear(page.drawing.items):
        names = and_others([quoted(text.text) for text in texts])
        yield recommendation(
            f"<text> {names} become a box each: if they are one list or paragraph, write one <text> with a <tspan x dy>"
            " for each line, and data-paragraph-line-break on each that begins a paragraph"
        )


def _unclear(items: Sequence[Item]) -> Iterator[list[TextBox]]:
    yield from unclear(items)
    for item in items:
        if isinstance(item, Group):
            yield from _unclear(item.children)
