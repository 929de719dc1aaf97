"""What somebody has changed on a page since it was converted."""
import json
from collections.abc import Mapping
from typing import Any, NamedTuple

from ..command import Failure
from ..roster import Page
from ..svg.document import Element, UnreadablePage, parse
from .workspace import REF, Converted, carriers, digests


class PageChanges(NamedTuple):
    texts: Mapping[str, list[str]]
    """The new lines of text boxes."""
    data: Mapping[str, Mapping[str, Any]]
    """The new content of tables and charts."""
    unchanged: int
    """How many of the things that can be changed are as they were."""


def changes_of(page: Page, converted: Converted) -> PageChanges:
    try:
        root = parse(page.data)
    except UnreadablePage as error:
        raise Failure(f"{page.name}: {error}") from error
    objects, rest = digests(root)
    if objects.keys() != converted.objects.keys() or rest != converted.rest:
        raise Failure(f"{page.name}: only texts, cells and values of a deck can be changed, not its drawings")
    texts, data = {}, {}
    for element in carriers(root):
        ref = element.get(REF)
        if objects[ref] == converted.objects[ref]:
            continue
        if element.get("data-pptx-source-proxy") is not None:
            raise Failure(f"{page.name}: {ref} can't be changed")
        if element.get("data-pptx-replace-with"):
            data[ref] = _data(element, page.name)
        else:
            texts[ref] = [line for text in element.iter("{*}text") for line in "".join(text.itertext()).split("\n")]
    return PageChanges(texts, data, len(objects) - len(texts) - len(data))


def _data(element: Element, page: str) -> Mapping[str, Any]:
    metadata = next(element.iter("{*}metadata"), None)
    try:
        found = json.loads("".join(metadata.itertext())) if metadata is not None else None
    except (ValueError, RecursionError):
        found = None
    if not isinstance(found, dict):
        raise Failure(f"{page}: the data of {element.get(REF)} can't be read")
    return found
