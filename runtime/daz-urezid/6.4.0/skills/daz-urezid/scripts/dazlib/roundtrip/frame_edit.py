"""The frame of a text that grows with it. Office programs reckon it only while somebody types."""
from collections.abc import Iterator, Sequence

from ..canvas import EMU_PER_PIXEL
from ..reading.alternate import child
from ..reading.deck import Deck, Slide
from ..reading.names import local, name, pixels
from ..reading.slide_object import SlideObject
from .markup import Edit, Markup
from .room import held, room_of
from .text_room import growth, is_reckoned


def frame_edits(
    markup: Markup, source: Deck, slide: Slide, thing: SlideObject, texts: Sequence[str]
) -> Iterator[Edit]:
    """What makes a frame hold `texts`, and its edge or its middle stay where the text is aligned."""
    place = child(thing.element, name("p:spPr"), name("a:xfrm"))
    if place is None or not texts or not thing.text.grows or not is_reckoned(thing):
        return
    offset, extent = (child(place, name(part)) for part in ("a:off", "a:ext"))
    frame = thing.frame
    if offset is None or extent is None or frame.turn or frame.mirrored:
        return
    added = growth(thing, texts, room_of(source, slide, thing))
    if not any(added):
        return
    moved, sized = {}, {}
    for more, point, length, at, size in zip(added, held(thing.text), frame.box[2:], ("x", "y"), ("cx", "cy")):
        # Groups have measures of their own.
        old = round(pixels(extent.get(size)) * EMU_PER_PIXEL)
        new = max(0, round(old * (1 + more / length))) if length else old
        moved[at] = round(pixels(offset.get(at)) * EMU_PER_PIXEL) - round(point * (new - old))
        sized[size] = new
    for element, numbers in ((offset, moved), (extent, sized)):
        span, prefix = markup.span(element), f"{element.prefix}:" if element.prefix else ""
        written = " ".join(f'{key}="{value}"' for key, value in numbers.items())
        yield Edit(span.start, span.end, f"<{prefix}{local(element)} {written}/>".encode())
