"""The records of a sample deck that the application reads.

Every text below a key that contains "text", "content", "note", "comment", "cell", "chart", "title", "paragraph",
"label" or "value" is later forbidden in the template, so only the deck's own words may stand there.
"""
from collections.abc import Mapping, Sequence
from typing import Any

from ..intake.page_type import page_type
from ..reading.deck import Deck, Slide
from ..reading.sheet import Sheet
from ..reading.slide_object import SlideObject
from .images import Images
from .placeholder_role import role_of
from .wording import notes_of, own_words


def manifest(
    deck: Deck, slides: Sequence[Slide], above: Sequence[Sheet], images: Images, files: Mapping[str, str]
) -> dict[str, Any]:
    """`files` gives the picture of each sheet by its part, where one has been drawn."""
    words = own_words(slides)
    theme = (slides[0].colors if slides else deck.masters[0].colors).theme
    return {
        "schemaVersion": 1,
        "slideSize": {"width_px": round(deck.width), "height_px": round(deck.height)},
        "theme": {
            "colors": {name: f"#{color.rgb}" for name, color in theme.palette.items()},
            "fonts": {
                slot: font
                for slot in ("+mj-lt", "+mn-lt", "+mj-ea", "+mn-ea")
                if (font := theme.font(slot, deck.language))
            },
        },
        "slides": [
            {
                "index": slide.number,
                "pageType": page_type(slide, len(slides)),
                "placeholders": [_placeholder(thing) for thing in slide.objects if thing.placeholder and thing.frame],
                "layoutPath": slide.above.part if slide.above else "",
                "masterPath": slide.above.above.part if slide.above and slide.above.above else "",
                "svgFile": files.get(slide.part, ""),
                "textItems": texts,
                "notes": notes_of(slide),
            }
            for slide, texts in zip(slides, words)
        ],
        "layouts": [
            {"path": s.part, "parentPath": s.above.part if s.above else "", "svgFile": files.get(s.part, "")}
            for s in above
            if s.origin == "layout"
        ],
        "masters": [{"path": s.part, "svgFile": files.get(s.part, "")} for s in above if s.origin == "master"],
        "assets": {"common": images.common, "all": list(images.files.values())},
        "retained": images.retained,
        "warnings": list(_warnings(slides)),
    }


def native_structure(slides: Sequence[Slide], above: Sequence[Sheet]) -> dict[str, Any]:
    """How far the deck is built on layouts, from which its look can be taken over as it is."""
    return {
        "schemaVersion": 1,
        "slides": len(slides),
        "slidesWithPlaceholders": sum(any(thing.placeholder for thing in slide.objects) for slide in slides),
        "layouts": [
            {
                "path": sheet.part,
                "name": sheet.name,
                "placeholders": [_placeholder(thing) for thing in sheet.objects if thing.placeholder and thing.frame],
            }
            for sheet in above
            if sheet.origin == "layout"
        ],
    }


def _placeholder(thing: SlideObject) -> dict[str, Any]:
    box = thing.frame.bounds
    place = {key: round(value, 1) for key, value in zip(("x", "y", "width", "height"), box)}
    return {"geometry": place, "semanticRole": role_of(thing)}


def _warnings(slides: Sequence[Slide]):
    if hidden := sum(slide.is_hidden for slide in slides):
        yield f"{hidden} hidden slide{'s are' if hidden > 1 else ' is'} used as well"
