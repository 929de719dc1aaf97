"""The pictures that a page names: where they may lie, and whether they can be drawn."""
import re
from collections.abc import Iterator
from urllib.parse import quote, unquote

from ..issue import Issue
from ..svg.document import href, local_name
from .page import CheckedPage

SCOPE = "image"
FOLDER = r"\.\./(?:images|sources/extracted-images)/"
ALLOWED = tuple(re.compile(pattern, re.ASCII).fullmatch for pattern in (
    FOLDER + r"(?:[\w.~-]|%[0-9a-fA-F]{2}){1,255}",
    # Pictures in deeper folders are copied when the page is saved, so their names matter less.
    r"\.\./(?:icons|images/(?!\.\.?/)[^/\\]+)(?:/(?!\.\.?(?:/|$))[^/\\]+){1,20}",
    r"data:image/(?:png|jpeg|webp|gif);base64,[A-Za-z0-9+/]+={0,2}",
    r"(?s:data:image/svg\+xml[;,].+)",
))
_unescaped = re.compile(f"({FOLDER})([^/\\\\]{{1,255}})").fullmatch


def shows_pictures(page: CheckedPage) -> Iterator[Issue]:
    """Refuses references that other parts of the application couldn't follow, then pictures that can't be drawn."""
    references = (href(element) for element in page.document.elements if local_name(element) == "image")
    refused = {_beginning(reference): _advice(reference) for reference in references
               if not any(allowed(reference) for allowed in ALLOWED)}
    for beginning, advice in refused.items():
        yield Issue(f'image reference "{beginning}" is not allowed: {advice}', SCOPE, blocking=True)
    for issue in page.drawing.issues:
        if issue.scope == SCOPE and not any(f'"{beginning}"' in issue.message for beginning in refused):
            yield issue._replace(message=f"{issue.message}; name another file or leave the <image> out")


def _beginning(reference: str) -> str:
    return "data:..." if reference.startswith("data:") else reference[:80]


def _advice(reference: str) -> str:
    if match := _unescaped(reference):
        return f'write "{match[1]}{quote(unquote(match[2]))}"'
    if reference.startswith("data:"):
        return "write data:image/png, jpeg, webp or gif with ;base64, and no blanks"
    return "name a file below ../images/ or ../icons/, or leave the <image> out"
