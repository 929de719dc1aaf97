"""How issues name the parts of a page, so that its author finds them."""
from collections.abc import Sequence

from ..svg.document import Element, local_name


def named(element: Element) -> str:
    """An element as its tag, with the id or the beginning of its text."""
    kind, identity = local_name(element), element.get("id")
    if identity:
        return f'<{kind} id="{identity}">'
    text = "".join(element.itertext()) if kind in ("text", "tspan") else ""
    return f"<{kind}> {quoted(text)}" if text.strip() else f"<{kind}>"


def quoted(text: str) -> str:
    words = " ".join(text.split())
    return f'"{words}"' if len(words) <= 40 else f'"{words[:39]}…"'


def and_others(names: Sequence[str]) -> str:
    """The first name and the number of the others: one issue for faults that are mended in one go."""
    return names[0] + (f" and {len(names) - 1} more" if len(names) > 1 else "")
