"""The frame of a text that grows with it. Office programs reckon it only while somebody types."""
from collections.abc import Iterator, Sequence

from ..canvas import EMU_PER_PIXEL
from ..reading.alternate import child
from ..reading.deck import Deck, Slide
from ..reading.names import name
from ..reading.place import box_of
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
    # Groups have measures of their own.
    own, frame = box_of(place), thing.frame
    if own is None or frame.turn or frame.mirrored:
        return
    added = growth(thing, texts, room_of(source, slide, thing))
    if not any(added):
        return
    moved, sized = {}, {}
    ways = zip(("x", "y"), ("cx", "cy"), own[:2], own[2:], added, held(thing.text), frame.box[2:])
    for at, size, start, old, more, point, length in ways:
        new = max(0, old * (1 + more / length)) if length else old
        moved[at], sized[size] = start - point * (new - old), new
    for part, numbers in (("a:off", moved), ("a:ext", sized)):
        measures = {key: round(value * EMU_PER_PIXEL) for key, value in numbers.items()}
        yield markup.with_attributes(child(place, name(part)), measures)
