"""The pictures of a deck, as a template may take them over."""
import posixpath
import re
from collections.abc import Iterable, Sequence
from typing import NamedTuple

from ..reading.deck import Deck, Slide
from ..reading.package import Package
from ..reading.sheet import Sheet
from .paint import theme_of

RETAINABLE = (".png", ".jpg", ".jpeg", ".webp", ".svg")
KINDS = (*RETAINABLE, ".gif", ".bmp", ".tif", ".tiff", ".emf", ".wmf")
LARGEST = 20 << 20
"""The application takes over no larger ones."""
_unusual = re.compile(r"[^A-Za-z0-9._-]+", re.ASCII)


class Images(NamedTuple):
    files: dict[str, str]
    """The name of each picture's file by its part."""
    common: list[str]
    """Files that stand on half of the slides, or on a layout or master: logos and grounds."""
    retained: list[str]
    """Those of them that a template can have."""


def images_of(deck: Deck, slides: Sequence[Slide], above: Sequence[Sheet]) -> Images:
    on_slides = [set(_pictures(deck.package, slide.part)) for slide in slides]
    owners = dict.fromkeys(part for sheet in above for part in (sheet.part, theme_of(deck.package, sheet)) if part)
    on_others = dict.fromkeys(part for owner in owners for part in _pictures(deck.package, owner))
    parts = dict.fromkeys([*on_others, *(part for slide in slides for part in _pictures(deck.package, slide.part))])
    files = named(parts)
    common = [
        part
        for part in parts
        if part in on_others or (len(slides) > 1 and 2 * sum(part in found for found in on_slides) >= len(slides))
    ]
    retained = [part for part in common if files[part].lower().endswith(RETAINABLE) and _fits(deck.package, part)]
    return Images(files, [files[part] for part in common], [files[part] for part in retained])


def _fits(package: Package, part: str) -> bool:
    return package.sizes.get(package.find(part) or "", 0) <= LARGEST


def _pictures(package: Package, part: str) -> list[str]:
    targets = (relation.target for relation in package.relations(part).values() if not relation.is_external)
    return [target for target in targets if target.lower().endswith(KINDS) and package.find(target)]


def named(parts: Iterable[str]) -> dict[str, str]:
    """Names of Latin letters and digits, different also for systems that pass over letter case."""
    names: dict[str, str] = {}
    for number, part in enumerate(parts, 1):
        name = _unusual.sub("-", posixpath.basename(part)).lstrip(".") or "picture"
        taken = {other.lower() for other in names.values()}
        names[part] = f"{number}-{name}" if name.lower() in taken else name
    return names
