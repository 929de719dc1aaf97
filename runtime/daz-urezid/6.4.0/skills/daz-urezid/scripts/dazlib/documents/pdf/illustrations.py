"""Pictures find their places in the text, and the words that say what they show."""
import re
from collections import Counter, defaultdict
from collections.abc import Sequence

from ..markdown import picture
from ..picture_folder import PictureFolder
from .drawn_page import Picture
from .flow import Block
from .picture import read_picture

FAR = 60.0
"""Points between a picture and its caption."""
LONGEST_CAPTION = 200
_is_caption = re.compile(r"\s*(?:图|圖|表|Fig(?:ure|\.)?\b|Table\b|Abb(?:ildung|\.)|Tabelle\b)", re.I).match


def illustrated(flow: list[Block], pages: Sequence[Sequence[Picture]], folder: PictureFolder) -> list[Block]:
    """The text with its pictures, without ornaments that repeat and scans whose words are the text."""
    times = Counter(_identity(found) for pictures in pages for found in pictures)
    after: dict[int, list[Block]] = {}
    texts: defaultdict[int, list[int]] = defaultdict(list)
    for at, block in enumerate(flow):
        texts[block.page].append(at)
    for number, pictures in enumerate(pages):
        on_page = texts[number]
        for found in pictures:
            if times[_identity(found)] > 1 or (on_page and _covers(found, [flow[at] for at in on_page])):
                continue
            address = folder.save(lambda stream=found.stream: read_picture(stream))
            if address:
                at = _place(found, flow, on_page, number)
                words = _caption(found, flow, on_page) or _heading_before(flow, at)
                after.setdefault(at, []).append(_block(found, number, picture(words, address)))
    return [one for at in range(-1, len(flow)) for one in (flow[at : at + 1] if at >= 0 else []) + after.get(at, [])]


def _identity(found: Picture) -> object:
    return found.stream.objid or id(found.stream)


def _covers(found: Picture, texts: Sequence[Block]) -> bool:
    """Whether the words of a page stand on the picture: it is a scan or a background."""
    inside = sum(found.bottom < (b.top + b.bottom) / 2 < found.top and b.left < found.right for b in texts)
    is_wide = found.right - found.left > 0.8 * (max(b.right for b in texts) - min(b.left for b in texts))
    return is_wide and inside > 0.8 * len(texts)


def _place(found: Picture, flow: Sequence[Block], on_page: Sequence[int], page: int) -> int:
    """The text after which a picture comes: the last one above it in its column."""
    above = [at for at in on_page if flow[at].bottom >= found.top - 2 and _share_column(found, flow[at])]
    if above:
        return min(above, key=lambda at: (flow[at].bottom, -at))
    return (on_page[0] if on_page else sum(block.page < page for block in flow)) - 1


def _share_column(found: Picture, block: Block) -> bool:
    return block.left < found.right and found.left < block.right


def _caption(found: Picture, flow: Sequence[Block], on_page: Sequence[int]) -> str:
    near = [
        (distance, block.text)
        for block in (flow[at] for at in on_page)
        if _share_column(found, block) and _is_caption(block.text)
        for distance in (found.bottom - block.top, block.bottom - found.top)
        if -10 < distance < FAR
    ]
    return min(near, default=(0.0, ""))[1][:LONGEST_CAPTION]


def _heading_before(flow: Sequence[Block], at: int) -> str:
    return next((block.text for block in reversed(flow[: at + 1]) if block.is_heading), "")


def _block(found: Picture, page: int, markdown: str) -> Block:
    return Block(markdown, "", page, found.left, found.top, found.right, found.bottom)
