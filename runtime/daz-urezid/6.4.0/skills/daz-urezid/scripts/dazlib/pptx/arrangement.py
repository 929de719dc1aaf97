"""The order and grouping of things on a slide, as the selection pane shows them."""
from collections.abc import Mapping, Sequence
from dataclasses import replace

from ..drawing.items import Group, Item, Native, leaves, seen
from ..native.table import Table
from .placeholder import TITLES, Holder
from .written_shape import written


def arranged(items: Sequence[Item], holders: Mapping[int, Holder]) -> list[Item]:
    """The things on a slide with the title first, as far as nothing behind it forbids that: so it is read first too."""
    parts = [part for item in written(items, holders) for part in _ungrouped(item, holders)]
    title = next((at for at, part in enumerate(parts) if id(part) in holders and holders[id(part)].kind in TITLES), 0)
    place = title
    while place and not any(seen(part).overlap(seen(parts[title])) for part in leaves([parts[place - 1]])):
        place -= 1
    return [*parts[:place], *parts[title : title + 1], *parts[place:title], *parts[title + 1 :]]


def _ungrouped(item: Item, holders: Mapping[int, Holder]) -> list[Item]:
    """PowerPoint groups neither tables nor placeholders: a group around one becomes two, behind and before it."""
    if not isinstance(item, Group):
        return [item]
    parts: list[Item] = []
    together: list[Item] = []
    for part in (part for child in item.children for part in _ungrouped(child, holders)):
        if id(part) in holders or isinstance(part, Native) and isinstance(part.content, Table):
            parts += [*_grouped(item, together), part]
            together = []
        else:
            together.append(part)
    if parts:
        return [*parts, *_grouped(item, together)]
    if len(together) == 1:
        only = together[0]
        # A repeated drawing bears the name of this place and not that of its model.
        names = (item.label.name, only.label.name) if isinstance(only, Group) else (only.label.name, item.label.name)
        name, description = names[0] or names[1], only.label.description or item.label.description
        only.label = replace(only.label, name=name, description=description)
    return _grouped(item, together)


def _grouped(group: Group, children: list[Item]) -> list[Item]:
    """Nobody groups a single thing."""
    return [Group(group.label, children)] if len(children) > 1 else children
