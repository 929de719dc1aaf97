"""A page's texts as a person would have typed them: with paragraphs that flow, real lists, and one box for one text."""
from collections.abc import Iterable, Sequence
from dataclasses import replace

from .items import Group, Item, Native, TextBox
from .list_item import passages_of
from .text_column import joined
from .text_setting import set_text, widen
from .text_wrap import flow

SLACK = 8.0
"""By how many pixels a text may leave its room, which authors estimate."""


def typed(items: Sequence[Item]) -> list[Item]:
    return [_typed_text(item) if isinstance(item, TextBox) else item for item in joined([*map(_typed_group, items)])]


def _typed_group(item: Item) -> Item:
    if not isinstance(item, Group) or _is_diagram(item.children):
        return item
    before = len(item.children)
    item.children = typed(item.children)
    if before > 1 and len(item.children) == 1:
        only = item.children[0]
        only.label = item.label
        return only
    return item


def _is_diagram(items: Iterable[Item]) -> bool:
    """The texts beside a native chart belong to places of it."""
    return any(isinstance(item, Native) for item in items)


def _typed_text(text: TextBox) -> TextBox:
    if not text.setting:
        return text
    passages = passages_of(text.setting)
    room = flow(passages, any(line.begins_paragraph for line in text.setting), box=text.room)
    if room or any(passage.bullet for passage in passages):
        text = replace(set_text(text.label, passages, room=room), room=text.room)
    if text.room and not room and text.room.contains(text.ink, SLACK):
        widen(text, text.room)
    return text
