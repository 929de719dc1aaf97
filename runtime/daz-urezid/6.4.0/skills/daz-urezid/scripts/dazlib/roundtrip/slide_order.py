"""The list of slides in a deck, written anew when slides are left out, moved or repeated."""
from collections.abc import Sequence
from copy import deepcopy

from lxml import etree
from lxml.etree import _Element as Element

from ..reading.deck import Deck
from ..reading.names import local, whole
from .deck_file import DeckFile, parts_of, remove, written_xml

FIRST_ID = 256
SECTIONS = "sectionLst"
CHOSEN = ("sldRg", "custShow")


def order_slides(source: Deck, target: DeckFile, slides: Sequence[str]) -> None:
    """`slides` are the parts of the new deck."""
    root = target.xml(source.part)
    listed = root.find("{*}sldIdLst")
    keys = {relation.target: key for key, relation in target.relations(source.part).items() if relation.kind == "slide"}
    kind = target.kind_of(source.part, next(iter(keys.values())))
    entries = {_relation(entry): entry for entry in listed}
    highest = max([FIRST_ID, *(whole(entry.get("id")) for entry in listed)])
    model, listed[:] = deepcopy(listed[0]), []
    for part in slides:
        if (entry := entries.get(keys.get(part))) is None:
            highest += 1
            entry = deepcopy(model)
            entry.set("id", str(highest))
            _set_relation(entry, target.relate(source.part, kind, part))
        listed.append(entry)
    gone = [part for part in source.slide_parts if part not in slides]
    _forget(root, {keys[part] for part in gone})
    target.write(source.part, written_xml(root))
    target.retarget(source.part, dict.fromkeys(gone))
    _show_all(target, next(parts_of(target.relations(source.part), "presProps"), None))
    for part in target.reachable() - set(gone):
        _redirect_links(target, part, gone, slides)


def _show_all(target: DeckFile, settings: str | None) -> None:
    """A show that was set to some of the old slides would begin or end at any of the new ones."""
    root = target.xml(settings) if settings else None
    chosen = [part for part in root.iterfind("{*}showPr/*") if local(part) in CHOSEN] if root is not None else []
    for part in chosen:
        part.getparent().replace(part, etree.Element(f"{{{etree.QName(part).namespace}}}sldAll"))
    if chosen:
        target.write(settings, written_xml(root))


def _redirect_links(target: DeckFile, part: str, gone: Sequence[str], slides: Sequence[str]) -> None:
    """A jump to a slide that is no longer there stays where it is."""
    linked = {relation.target for relation in target.relations(part).values()}.intersection(gone)
    if linked:
        target.retarget(part, dict.fromkeys(linked, part if part in slides else slides[0]))


def _forget(root: Element, keys: set[str]) -> None:
    """Sections follow the old order of the slides, and shows of one's own may name slides that are gone."""
    remove(ext for ext in root.iter("{*}ext") if any(local(part) == SECTIONS for part in ext))
    remove(shown for shown in root.iterfind("{*}custShowLst//{*}sld") if _relation(shown) in keys)
    extensions = root.find("{*}extLst")
    if extensions is not None and not len(extensions):
        root.remove(extensions)


def _relation(entry: Element) -> str | None:
    return next((value for key, value in entry.attrib.items() if key.endswith("}id")), None)


def _set_relation(entry: Element, key: str) -> None:
    entry.set(next(name for name in entry.attrib if name.endswith("}id")), key)
