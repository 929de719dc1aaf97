"""Text that runs off the page. Nobody can read it, and nobody sees it in the slide editor either."""
from collections.abc import Iterator

from ..issue import Issue
from .page import CheckedPage
from .wording import quoted

TOLERATED = 0.01
"""How far, as a share of the canvas width, an estimate may be off without a complaint that stops the page."""


def keeps_text_on_canvas(page: CheckedPage) -> Iterator[Issue]:
    canvas = page.box
    for line in page.lines:
        box = line.box
        beyond, side = max((-box.x, "left"), (box.right - canvas.width, "right"),
                           (-box.y, "top"), (box.bottom - canvas.height, "bottom"))
        if beyond >= 1:
            yield Issue(f"<text> {quoted(line.text)} leaves the canvas by {beyond:.0f} px on the {side}:"
                        " shorten, wrap or move it", "text-bounds", blocking=beyond > TOLERATED * canvas.width)
