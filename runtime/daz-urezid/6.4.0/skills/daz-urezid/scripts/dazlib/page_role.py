"""What kind of page its author says it is."""
from .svg.document import Element

TITLE, SECTION, CONTENT, BLANK = "Title", "Section", "Content", "Blank"
KINDS = {"cover": TITLE, "title": TITLE, "ending": TITLE, "section": SECTION, "chapter": SECTION, "": BLANK}
"""Every other role is content."""


def page_role(root: Element) -> str:
    return root.get("data-pptx-page-role") or root.get("data-pptx-layout") or ""


def is_hidden(root: Element) -> bool:
    """Whether the slide is left out when the deck is shown."""
    return root.get("data-pptx-hidden") is not None


def page_kind(role: str) -> str:
    return KINDS.get(role.strip().lower(), CONTENT)


def is_opening(role: str) -> bool:
    """Whether a page consists of little more than its title, which may then stand anywhere."""
    return page_kind(role) in (TITLE, SECTION)
