"""The size of a text that shrinks to fit its box. Office programs reckon it only while somebody types."""
from collections.abc import Iterator, Sequence

from ..reading.alternate import child
from ..reading.deck import Deck, Slide
from ..reading.names import name
from ..reading.slide_object import SlideObject
from .markup import Edit, Markup, prefix_of
from .room import room_of
from .text_room import fitting_scale, is_reckoned

STRICT = b"purl.oclc.org/ooxml"
"""This form of the format writes shares in another way, and keeps its old ones."""


def scale_edits(
    markup: Markup, source: Deck, slide: Slide, thing: SlideObject, texts: Sequence[str]
) -> Iterator[Edit]:
    """What makes a box show `texts` as large as they fit."""
    settings = child(thing.text.element, name("a:bodyPr"))
    if settings is None or not texts or not thing.text.shrinks or not is_reckoned(thing) or STRICT in markup.data:
        return
    scale = fitting_scale(thing, texts, room_of(source, slide, thing))
    if scale == thing.text.scale:
        return
    own, warp = child(settings, name("a:normAutofit")), child(settings, name("a:prstTxWarp"))
    closer = own.get("lnSpcReduction") if own is not None else None
    shares = {"fontScale": f"{scale * 100_000:.0f}", "lnSpcReduction": closer} if scale < 1 else {}
    written = "".join(f' {key}="{share}"' for key, share in shares.items() if share)
    fit = f"<{prefix_of(settings)}normAutofit{written}/>"
    if own is not None:
        yield Edit(markup.span(own).start, markup.span(own).end, fit.encode())
    elif warp is not None:
        yield Edit(markup.span(warp).end, markup.span(warp).end, fit.encode())
    else:
        yield markup.with_first(settings, fit)
