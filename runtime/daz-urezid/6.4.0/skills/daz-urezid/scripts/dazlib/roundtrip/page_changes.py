"""What somebody has changed on a page since it was converted."""
import json
from collections.abc import Mapping, Sequence
from typing import Any, NamedTuple

from ..command import Failure
from ..native.payload import InvalidPayload, Series, read_chart
from ..roster import Page
from ..svg.document import Element, UnreadablePage, parse
from .workspace import REF, Converted, carriers, digests

Lines = list[str]
"""Those of a text that aren't blank, without the blanks around them."""


class NewChart(NamedTuple):
    names: list[str]
    series: Sequence[Series]


class PageChanges(NamedTuple):
    texts: Mapping[str, Lines]
    """What text boxes say now."""
    data: Mapping[str, list[list[Lines]] | NewChart]
    """The new cells of tables, by row, and the new data of charts."""


def changes_of(page: Page, converted: Converted) -> PageChanges:
    try:
        root = parse(page.data)
    except UnreadablePage as error:
        raise Failure(f"{page.name}: {error}") from error
    objects, rest = digests(root)
    if objects.keys() != converted.objects.keys() or rest != converted.rest:
        raise Failure(f"{page.name}: only texts, cells and values of a deck can be changed, not its drawings")
    changes = PageChanges({}, {})
    for element in carriers(root):
        ref = element.get(REF)
        if objects[ref] == converted.objects[ref]:
            continue
        if element.get("data-pptx-source-proxy") is not None:
            raise Failure(f"{page.name}: {ref} can't be changed")
        match element.get("data-pptx-replace-with"):
            case "table":
                rows = _payload(element, page.name).get("rows") or []
                changes.data[ref] = [[_lines(str(cell.get("text") or "")) for cell in row] for row in rows]
            case "chart":
                changes.data[ref] = _chart(_payload(element, page.name))
            case _:
                changes.texts[ref] = _lines("\n".join("".join(text.itertext()) for text in element.iter("{*}text")))
    return changes


def _lines(text: str) -> Lines:
    return [shown for line in text.split("\n") if (shown := line.strip())]


def _chart(payload: Mapping[str, Any]) -> NewChart:
    try:
        data = read_chart({**payload, "type": "column"}, may_be_empty=True)
    except InvalidPayload as problem:
        raise Failure(f"the data of a chart: {problem}") from problem
    return NewChart([*map(str, data.categories)], data.series)


def _payload(element: Element, page: str) -> Mapping[str, Any]:
    metadata = next(element.iter("{*}metadata"), None)
    try:
        found = json.loads("".join(metadata.itertext())) if metadata is not None else None
    except (ValueError, RecursionError):
        found = None
    if not isinstance(found, dict):
        raise Failure(f"{page}: the data of {element.get(REF)} can't be read")
    return found
