"""References to things that the page doesn't define. Browsers leave out what these should paint or repeat."""
import re
from collections.abc import Iterator

from ..issue import Issue
from ..svg.document import href, local_name
from .page import CheckedPage

PAINTING = ("fill", "stroke", "marker-start", "marker-mid", "marker-end")
CONTAINERS = frozenset(("svg", "g", "a", "switch"))
"""These pass their paint on and draw nothing themselves."""

_url = re.compile(r"\s*url\([^)]*\)\s*").fullmatch
"""A colour may stand behind the reference, and is painted then."""


def defines_what_it_names(page: CheckedPage) -> Iterator[Issue]:
    for element, style, _ in page.shown.values():
        kind = local_name(element)
        if kind == "use" and page.document.linked(element) is None:
            yield _missing(f'<use href="{href(element)[:80]}">')
        for name in PAINTING if kind not in CONTAINERS else ():
            written = style.get(name)
            if written and _url(written) and page.document.referenced(written) is None:
                yield _missing(f'{name}="{written[:80]}"')


def _missing(reference: str) -> Issue:
    return Issue(f"{reference} names nothing on this page, so it isn't drawn: define that id in <defs>",
                 "svg-structure", blocking=True)
