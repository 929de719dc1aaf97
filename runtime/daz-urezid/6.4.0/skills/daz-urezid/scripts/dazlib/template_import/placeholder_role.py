"""What a deck has a placeholder for, in the words of pages."""
from ..reading.slide_object import SlideObject

ROLES = {
    "title": "title", "body": "body", "chart": "chart", "media": "media",
    "ctrTitle": "title", "subTitle": "subtitle", "pic": "picture", "tbl": "table", "obj": "object", "dt": "date",
    "ftr": "footer", "sldNum": "slide-number", "clipArt": "picture", "dgm": "diagram",
}  # fmt: skip


def role_of(thing: SlideObject) -> str:
    """Empty for things that are no placeholder, and for kinds that only the deck's author knows."""
    return ROLES.get(thing.placeholder, "")
