"""What may go wrong with a deck: faults, for which office programs offer a repair, and remarks."""
import re
from collections import Counter
from collections.abc import Iterator
from typing import NamedTuple

from ..drawing.geometry import Box
from ..quality.fonts import is_safe, needed_fonts
from ..reading.alternate import descendants
from ..reading.deck import DamagedDeck, Deck, Slide
from ..reading.names import name
from ..reading.package import Package

LARGE_PICTURE = 10 << 20
XML = ("+xml", "/xml")
_is_on_the_web = re.compile(r"(?!file:)[a-z][a-z0-9+.-]+:|#|$", re.I).match
"""Also "mailto:" and the like. Other addresses, such as "C:\\Budget.xlsx", are files."""


class Finding(NamedTuple):
    code: str
    subject: str
    """What it is about, which is the same in two decks with the same fault."""
    slide: int | None = None


def package_faults(package: Package) -> Iterator[Finding]:
    """Parts that can't be read or are missing."""
    names = package.names
    for part in names:
        if package.content_type(part).endswith(XML) and not part.endswith(".rels"):
            try:
                package.xml(part)
            except DamagedDeck:
                yield Finding("part_malformed", part)
    for owner in ("", *names):
        try:
            relations = package.relations(owner).values()
        except DamagedDeck:
            yield Finding("part_malformed", owner)
            continue
        for relation in relations:
            if not relation.is_external and not package.find(relation.target):
                yield Finding("relationship_dangling", relation.target)


def slide_faults(slide: Slide) -> Iterator[Finding]:
    if not slide.above:
        yield Finding("slide_without_layout", slide.part, slide.number)
    ids = Counter(element.get("id") for element in descendants(slide.root, name("p:cNvPr")))
    if repeated := sorted(key for key, count in ids.items() if key and count > 1):
        yield Finding("shape_id_repeated", " ".join(repeated), slide.number)


def slide_remarks(deck: Deck, slide: Slide) -> Iterator[Finding]:
    page = Box(0, 0, deck.width, deck.height)
    if slide.is_hidden:
        yield Finding("slide_hidden", slide.part, slide.number)
    for thing in slide.objects:
        if thing.text and thing.text.text.strip():
            if thing.frame and not page.contains(Box(*thing.frame.bounds.center, 0, 0)):
                yield Finding("text_off_slide", thing.name, slide.number)
            runs = (run for paragraph in thing.text.paragraphs for run in paragraph.runs)
            fonts = dict.fromkeys(font for run in runs for font in needed_fonts(run))
            yield from (Finding("font_uncommon", font) for font in fonts if font and not is_safe(font))
        if thing.picture and deck.package.sizes.get(thing.picture.part, 0) > LARGE_PICTURE:
            yield Finding("picture_large", thing.picture.part, slide.number)
    if deck.package.related(slide.part, "comments"):
        yield Finding("comments_inside", slide.part, slide.number)
    for relation in deck.package.relations(slide.part).values():
        if relation.is_external and (relation.kind != "hyperlink" or not _is_on_the_web(relation.target)):
            yield Finding("file_outside", relation.target, slide.number)
