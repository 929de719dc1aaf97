"""Effects that let the paragraphs of a text appear one after the other. They name them by their places."""
import re
from collections.abc import Iterable

from lxml.etree import _Element as Element

from ..reading.names import local, whole
from ..safe_xml import parse_xml
from .markup import Edit, Markup, edited

_end = re.compile(rb"""(?<=\send=["'])[0-9]+""").sub


def with_fitting_builds(data: bytes, before: Element) -> bytes:
    """A changed slide on which added paragraphs come with the last old one, and no click waits for one that is gone.

    `before` is the root of the slide as it was.
    """
    if b"pRg" not in data:
        return data
    root = parse_xml(data)
    markup, old, new = Markup(data, root), _counts(before), _counts(root)
    gone: list[Element] = []
    ends: dict[Element, int] = {}
    for paragraphs in root.iter("{*}pRg"):
        shape = _shape_of(paragraphs)
        was, count = old.get(shape, 0), new.get(shape, 0)
        if was == count:
            continue
        if whole(paragraphs.get("st")) >= count:
            gone.append(paragraphs)
        elif whole(paragraphs.get("end")) >= min(was - 1, count):
            ends[paragraphs] = count - 1
    left_out = _with_emptied({next(each.iterancestors("{*}par")) for each in gone})
    left_out |= _idle(root, {_shape_of(each) for each in gone}, left_out)
    edits = []
    for each in left_out | ends.keys():
        if left_out.isdisjoint(each.iterancestors()):
            start, _, _, end = markup.span(each)
            written = _end(b"%d" % ends[each], markup.between(start, end)) if each in ends else b""
            edits.append(Edit(start, end, written))
    return edited(data, edits)


def _counts(root: Element) -> dict[str | None, int]:
    """The paragraphs of each shape, by its id."""
    counts: dict[str | None, int] = {}
    for body in root.iter("{*}txBody"):
        identity = body.getparent().find("{*}nvSpPr/{*}cNvPr")
        if identity is not None:
            counts.setdefault(identity.get("id"), len(body.findall("{*}p")))
    return counts


def _shape_of(part: Element) -> str | None:
    return next(part.iterancestors("{*}spTgt")).get("spid")


def _with_emptied(effects: Iterable[Element]) -> set[Element]:
    """Effects with the steps around them that hold nothing else, up to all that moves on the slide."""
    found = set(effects)
    waiting = list(found)
    while waiting:
        siblings = waiting.pop().getparent()
        if found.issuperset(siblings):
            above = siblings.getparent() if local(siblings) == "tnLst" else siblings.getparent().getparent()
            found.add(above)
            waiting.append(above)
    return found


def _idle(root: Element, shapes: set[str | None], left_out: set[Element]) -> set[Element]:
    """The entries of a slide's list of builds that have no effect left, or the whole list."""
    moving = {each.get("spid") for each in root.iter("{*}spTgt") if left_out.isdisjoint(each.iterancestors())}
    found: set[Element] = set()
    for listed in root.iterfind("{*}timing/{*}bldLst"):
        idle = {entry for entry in listed if entry.get("spid") in shapes - moving}
        found |= {listed} if idle.issuperset(listed) else idle
    return found
