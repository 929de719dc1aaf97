"""The layouts of a deck, with their placeholders where its slides have them: a new slide then looks like the others."""
from collections import Counter, defaultdict
from collections.abc import Iterable, Mapping, Sequence
from typing import NamedTuple

from ..canvas import Canvas
from ..drawing.geometry import Box, Frame
from ..drawing.items import Item, Run, TextBox, leaves
from ..page_role import BLANK, SECTION, page_kind
from ..page_role import CONTENT as CONTENT_PAGE
from ..page_role import TITLE as TITLE_PAGE
from .placeholder import BODY, CENTERED_TITLE, CONTENT, FOOTERS, KINDS, NAMES, SUBTITLE, TEXTS, TITLE, TITLES
from .placeholder import Holder, Look

TITLE_ONLY = "Title Only"
FIRST_FREE = 13
"""The first index for placeholders that only some slides have."""
HEADING, TEXT = (0.05, 0.06, 0.9, 0.14), (0.05, 0.24, 0.9, 0.64)
"""Where things stand when no slide says it, as shares of it."""
FOOTER_PLACES = {"dt": (0.05, 0.93, 0.2, 0.04), "ftr": (0.3, 0.93, 0.4, 0.04), "sldNum": (0.75, 0.93, 0.2, 0.04)}


class Base(NamedTuple):
    kind: str
    """What office programs call it."""
    places: tuple[tuple[str, tuple[float, float, float, float]], ...]


BASES = {
    TITLE_PAGE: Base("title", ((CENTERED_TITLE, (0.1, 0.28, 0.8, 0.24)), (SUBTITLE, (0.1, 0.56, 0.8, 0.16)))),
    CONTENT_PAGE: Base("obj", ((TITLE, HEADING), (CONTENT, TEXT))),
    SECTION: Base("secHead", ((TITLE, (0.1, 0.34, 0.8, 0.18)), (BODY, (0.1, 0.55, 0.8, 0.14)))),
    BLANK: Base("blank", ()),
    TITLE_ONLY: Base("titleOnly", ((TITLE, HEADING),)),
}


class Layout(NamedTuple):
    name: str
    kind: str
    """Empty for one that only this deck has."""
    holders: tuple[Holder, ...]


class Filled(NamedTuple):
    """Which layout a slide has, and which of its things fill the places there."""

    name: str
    extras: tuple[str, ...]
    """The kinds of further placeholders, beyond those of the layout's name."""
    items: tuple[tuple[Item, str, int | None], ...]
    """Each with kind and index."""


class Layouts:
    def __init__(self, slides: Sequence[tuple[str, Sequence[Item]]], canvas: Canvas) -> None:
        """`slides` are their roles and what stands on them."""
        self._canvas = canvas
        self._filled = [_filled(role, items) for role, items in slides]
        self._looks: dict[tuple, list[tuple[Frame, Look | None]]] = defaultdict(list)
        for filled in self._filled:
            for item, kind, index in filled.items:
                seen = item.frame, _look(item)
                for where in ((filled.name, filled.extras, kind, index), (filled.name, kind, index), (kind, index)):
                    self._looks[where].append(seen)
        used = dict.fromkeys([*((name, ()) for name in BASES), *((f.name, f.extras) for f in self._filled)])
        self.all = [self._layout(name, extras) for name, extras in used]
        self._numbers = {key: number for number, key in enumerate(used, 1)}
        self.master = self._holders(CONTENT_PAGE, ())

    def number(self, slide: int) -> int:
        """Which layout a slide has, both counted from 1."""
        filled = self._filled[slide - 1]
        return self._numbers[filled.name, filled.extras]

    def holders(self, slide: int) -> Mapping[int, Holder]:
        """By the identity of things on a slide, the places that they fill."""
        places = {(holder.kind, holder.index): holder for holder in self.all[self.number(slide) - 1].holders}
        return {id(item): places[kind, index] for item, kind, index in self._filled[slide - 1].items}

    def _layout(self, name: str, extras: tuple[str, ...]) -> Layout:
        words = [NAMES[kind].removesuffix(" Placeholder") for kind in extras]
        return Layout(", ".join([name, *words]), "" if extras else BASES[name].kind, self._holders(name, extras))

    def _holders(self, name: str, extras: tuple[str, ...]) -> tuple[Holder, ...]:
        places = [(kind, None if kind in TITLES else 1, place) for kind, place in BASES[name].places]
        places += [(kind, index, TEXT) for index, kind in enumerate(extras, FIRST_FREE)]
        places += [(kind, index, FOOTER_PLACES[kind]) for kind, index in FOOTERS.items()]
        return tuple(self._holder(name, extras, *place) for place in places)

    def _holder(
        self, name: str, extras: tuple[str, ...], kind: str, index: int | None, place: tuple[float, ...]
    ) -> Holder:
        default = Box(*(share * whole for share, whole in zip(place, (self._canvas.width, self._canvas.height) * 2)))
        for where in ((name, extras, kind, index), (name, kind, index), (kind, index)):
            if seen := self._looks.get(where):
                frame, look = Counter(seen).most_common(1)[0][0]
                # Text among pictures needs a look too, or it would take on that of the master.
                return Holder(kind, index, frame, look or next((own for _, own in seen if own), None))
        return Holder(kind, index, Frame(default))


def _look(item: Item) -> Look | None:
    if not isinstance(item, TextBox):
        return None
    run = item.paragraphs[0].lines[0][0]
    plain = Run("", run.latin, run.east_asian, run.size, run.paint, bold=run.bold, italic=run.italic)
    return Look(plain, item.paragraphs[0].align)


def _filled(role: str, items: Iterable[Item]) -> Filled:
    name = page_kind(role)
    marked = [(item, KINDS[item.label.placeholder]) for item in leaves(list(items)) if item.label.placeholder in KINDS]
    title = next((item for item, kind in marked if kind == TITLE), None)
    contents = [(item, kind) for item, kind in marked if kind != TITLE and kind not in FOOTERS]
    if name in (CONTENT_PAGE, BLANK):
        name = CONTENT_PAGE if contents and name != BLANK else TITLE_ONLY if title else BLANK
    filled: list[tuple[Item, str, int | None]] = []
    free = [kind for kind, _ in BASES[name].places]
    if title and free:
        filled.append((title, free[0], None))
    extras: list[str] = []
    for item, kind in contents:
        if len(free) > 1 and (free[1] == CONTENT or kind in TEXTS and isinstance(item, TextBox)):
            filled.append((item, free.pop(), 1))
        else:
            filled.append((item, kind, FIRST_FREE + len(extras)))
            extras.append(kind)
    for kind, index in FOOTERS.items():
        filled += [(item, kind, index) for item, own in marked if own == kind][:1]
    return Filled(name, tuple(extras), tuple(filled))
