"""What a deck has a placeholder for, in the words of pages."""
from ..reading.slide_object import SlideObject

ROLES = {
    "ctrTitle": "title", "subTitle": "subtitle", "pic": "picture", "tbl": "table", "obj": "object", "dt": "date",
    "ftr": "footer", "sldNum": "slide-number", "clipArt": "picture", "dgm": "diagram",
}  # fmt: skip


def role_of(thing: SlideObject) -> str:
    """Empty for things that are no placeholder."""
    return ROLES.get(thing.placeholder, thing.placeholder.lower())
