"""A whole deck: its slides in the order in which they are shown."""
from collections import Counter
from collections.abc import Iterator
from contextlib import suppress
from functools import cached_property
from pathlib import Path
from typing import BinaryIO

from lxml.etree import _Element as Element

from .alternate import child, children
from .damaged_deck import DamagedDeck
from .names import local, name, pixels, truth
from .package import Package
from .sheet import TITLES, WITHOUT_OWN_STYLE, DeckStyle, Sheet
from .slide_object import SlideObject
from .text import TextBody
from .theme import USUAL_MAP, Colors, Theme

MOST_SLIDES = 2000
USUAL_SIZE = 960.0, 720.0
LANGUAGE_SAMPLE = 20
"""Slides by which the language of a deck is told."""
ROOTS = {"slide": "sld", "slideLayout": "sldLayout", "slideMaster": "sldMaster", "notesSlide": "notes"}


class Slide(Sheet):
    def __init__(self, number: int, part: str, root: Element, layout: Sheet | None, style: DeckStyle) -> None:
        above = layout.colors if layout else Colors(Theme(None))
        super().__init__("slide", part, root, layout, style, _colors(root, above))
        self.number = number
        """Its place in the deck, from 1."""
        self.notes_part = style.package.related(part, "notesSlide")

    @property
    def is_hidden(self) -> bool:
        return not truth(self.root.get("show"), True)

    @cached_property
    def all_objects(self) -> list[SlideObject]:
        """What is seen: drawings of the master and the layout, then those of the slide."""
        sheets: list[Sheet] = [self]
        while sheets[-1].above and sheets[-1].shows_those_above:
            sheets.append(sheets[-1].above)
        inherited = [thing for sheet in reversed(sheets[1:]) for thing in sheet.objects if not thing.placeholder]
        return inherited + self.objects

    @property
    def title(self) -> str:
        """On one line; empty without one."""
        texts = (thing.text.text for thing in self.objects if thing.placeholder in TITLES and thing.text)
        return " ".join(next((text for text in texts if text.strip()), "").split())

    @cached_property
    def notes(self) -> str:
        """What the speaker reads, a line for each paragraph."""
        return "\n".join(body.text for body in self.notes_bodies).strip()

    @property
    def notes_bodies(self) -> list[TextBody]:
        """The texts on the page with the notes that are no headers or numbers. Some programs don't name their type."""
        things = self.notes_sheet.objects if self.notes_sheet else []
        return [thing.text for thing in things if thing.text and thing.placeholder not in ("", *WITHOUT_OWN_STYLE)]

    @cached_property
    def notes_sheet(self) -> Sheet | None:
        """The page with the notes, the number and a picture of the slide."""
        if not self.notes_part:
            return None
        root = self._style.package.xml(self.notes_part)
        return Sheet("slide", self.notes_part, root, None, self._style, self.colors)


class Deck:
    def __init__(self, package: Package) -> None:
        self.package = package
        self.part = package.related("", "officeDocument") or ""
        self._root = package.xml(self.part) if self.part else None
        if self._root is None or local(self._root) != "presentation":
            raise DamagedDeck("the file is no PowerPoint file")
        size = child(self._root, name("p:sldSz"))
        width, height = (pixels(size.get(side)) if size is not None else 0.0 for side in ("cx", "cy"))
        self.width, self.height = (width, height) if min(width, height) >= 1 else USUAL_SIZE
        self._sheets: dict[str, Sheet] = {}

    @cached_property
    def slide_parts(self) -> list[str]:
        """The parts of deleted slides may still be in the file, so only this list counts."""
        listed = child(self._root, name("p:sldIdLst"))
        entries = list(children(listed)) if listed is not None else []
        if len(entries) > MOST_SLIDES:
            raise DamagedDeck(f"the deck has more than {MOST_SLIDES} slides")
        relations = self.package.relations(self.part)
        found = [relations.get(entry.get(name("r:id"), "")) for entry in entries]
        if None in found:
            raise DamagedDeck("the deck names a slide that isn't there")
        return [relation.target for relation in found]

    @property
    def slides(self) -> Iterator[Slide]:
        """Each is read when its turn comes, so that large decks need little memory."""
        return (self.slide(number) for number in range(1, len(self.slide_parts) + 1))

    def slide(self, number: int) -> Slide:
        part = self.slide_parts[number - 1]
        root, layout = self._read(part, "slide"), self.package.related(part, "slideLayout")
        return Slide(number, part, root, self._layout(layout) if layout else None, self._style)

    @cached_property
    def masters(self) -> list[Sheet]:
        found = self.package.relations(self.part).values()
        return [self._master(relation.target) for relation in found if relation.kind == "slideMaster"]

    @cached_property
    def layouts(self) -> list[Sheet]:
        """Those of all masters."""
        return [
            self._layout(relation.target)
            for master in self.masters
            for relation in self.package.relations(master.part).values()
            if relation.kind == "slideLayout"
        ]

    @cached_property
    def language(self) -> str:
        """In which the deck is written, such as "zh-CN"; empty when it doesn't say so. An East Asian one goes before
        English, whose words stand in all of them."""
        parts = self.slide_parts[:LANGUAGE_SAMPLE]
        found = Counter(
            text.get("lang", "") for part in parts for text in self._read(part, "slide").iter(name("a:rPr"))
        )
        east_asian = [language for language in found if language[:2] in ("zh", "ja", "ko")]
        return max(east_asian or found, key=found.get, default="")

    def _layout(self, part: str) -> Sheet:
        if part not in self._sheets:
            root, above = self._read(part, "slideLayout"), self.package.related(part, "slideMaster")
            master = self._master(above) if above else None
            colors = _colors(root, master.colors if master else Colors(Theme(None)))
            self._sheets[part] = Sheet("layout", part, root, master, self._style, colors)
        return self._sheets[part]

    def _master(self, part: str) -> Sheet:
        if part not in self._sheets:
            root, theme = self._read(part, "slideMaster"), self.package.related(part, "theme")
            mapping = child(root, name("p:clrMap"))
            colors = Colors(
                Theme(self.package.xml(theme) if theme else None), USUAL_MAP if mapping is None else mapping.attrib
            )
            self._sheets[part] = Sheet("master", part, root, None, self._style, colors)
        return self._sheets[part]

    def _read(self, part: str, kind: str) -> Element:
        """The root of a part, which must be what it is said to be: relationships could lead in circles."""
        root = self.package.xml(part)
        if local(root) != ROOTS[kind]:
            raise DamagedDeck(f"the part {part[-100:]} isn't what the deck takes it for")
        return root

    @cached_property
    def _style(self) -> DeckStyle:
        text = child(self._root, name("p:defaultTextStyle"))
        return DeckStyle(self.package, text, self._table_styles, self.language)

    @property
    def _table_styles(self) -> Element | None:
        """Tables can be read without them."""
        part = self.package.related(self.part, "tableStyles")
        with suppress(DamagedDeck):
            return self.package.xml(part) if part else None
        return None


def _colors(root: Element, above: Colors) -> Colors:
    own = child(root, name("p:clrMapOvr"), name("a:overrideClrMapping"))
    return above if own is None else above._replace(mapping=own.attrib)


def read_deck(file: Path | BinaryIO) -> Deck:
    """Any .pptx, .pptm, .potx or .ppsx. Raises `DamagedDeck`, here or when a slide is read."""
    return Deck(Package(file))


__all__ = ["DamagedDeck", "Deck", "Slide", "SlideObject", "TextBody", "read_deck"]
