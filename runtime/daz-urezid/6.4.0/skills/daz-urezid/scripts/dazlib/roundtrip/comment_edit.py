"""What people have said about a slide."""
from ..safe_xml import as_utf8, parse_xml
from .deck_file import DeckFile
from .markup import Markup, edited

MENTION = "{*}extLst/{*}ext/{*}commentRel"
"""Newer programs also name the comments within the slide."""


def forget_comments(target: DeckFile, slide: str) -> None:
    """For a slide of which they no longer speak."""
    target.forget(slide, "comments")
    data = as_utf8(target.read(slide))
    root = parse_xml(data)
    if (mention := root.find(MENTION)) is not None:
        extension = mention.getparent()
        extensions = extension.getparent()
        unwanted = extension if len(extensions) > 1 else extensions
        target.write(slide, edited(data, [Markup(data, root).without(unwanted)]))
