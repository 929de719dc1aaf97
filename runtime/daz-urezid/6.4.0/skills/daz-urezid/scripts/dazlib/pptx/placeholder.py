"""Placeholders: the places of a layout that slides fill."""
from typing import NamedTuple

from ..drawing.geometry import Frame
from ..drawing.items import Item, Run

KINDS = {
    "title": "title",
    "ctrTitle": "title",
    "subtitle": "subTitle",
    "subTitle": "subTitle",
    "body": "body",
    "text": "body",
    "picture": "pic",
    "image": "pic",
    "pic": "pic",
    "media": "media",
    "object": "obj",
    "obj": "obj",
    "chart": "chart",
    "table": "tbl",
    "tbl": "tbl",
    "dgm": "dgm",
    "date": "dt",
    "dt": "dt",
    "footer": "ftr",
    "ftr": "ftr",
    "slide-number": "sldNum",
    "sldNum": "sldNum",
}
"""From the words that pages use to the types of office programs."""
TITLE, CENTERED_TITLE, CONTENT, BODY, SUBTITLE = "title", "ctrTitle", "", "body", "subTitle"
TITLES = frozenset((TITLE, CENTERED_TITLE))
TEXTS = frozenset((BODY, SUBTITLE))
FOOTERS = {"dt": 10, "ftr": 11, "sldNum": 12}
"""With their index on layouts."""
NAMES = {
    TITLE: "Title",
    CENTERED_TITLE: "Title",
    SUBTITLE: "Subtitle",
    CONTENT: "Content Placeholder",
    "obj": "Content Placeholder",
    BODY: "Text Placeholder",
    "pic": "Picture Placeholder",
    "media": "Media Placeholder",
    "chart": "Chart Placeholder",
    "tbl": "Table Placeholder",
    "dgm": "SmartArt Placeholder",
    "dt": "Date Placeholder",
    "ftr": "Footer Placeholder",
    "sldNum": "Slide Number Placeholder",
}


def is_title(item: Item) -> bool:
    """Whether a thing on a page is marked as its title."""
    return KINDS.get(item.label.placeholder) == TITLE


class Look(NamedTuple):
    """How a placeholder's text begins. Of the run only font, size, colour, bold and italic count."""

    run: Run
    align: str


class Holder(NamedTuple):
    """A place on a layout."""

    kind: str
    index: int | None
    frame: Frame
    look: Look | None = None

    @property
    def has_bullets(self) -> bool:
        """Whether the master gives its paragraphs bullets and margins."""
        return self.kind not in TITLES | {SUBTITLE, *FOOTERS}

    @property
    def xml(self) -> str:
        """How a slide and its layout call it alike."""
        kind = f' type="{self.kind}"' if self.kind else ""
        index = f' idx="{self.index}"' if self.index else ""
        size = ' sz="quarter"' if self.kind in ("ftr", "sldNum") else ' sz="half"' if self.kind == "dt" else ""
        return f"<p:ph{kind}{size}{index}/>"
