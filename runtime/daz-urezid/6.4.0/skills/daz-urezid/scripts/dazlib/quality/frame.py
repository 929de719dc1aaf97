"""What the root element says of the page."""
from collections.abc import Iterator

from ..issue import Issue
from ..svg.color import TRANSPARENT, WHITE, parse_color
from ..svg.length import numbers
from .page import CheckedPage


def fits_canvas(page: CheckedPage) -> Iterator[Issue]:
    written = page.document.root.get("viewBox")
    if numbers(written) != [0, 0, page.canvas.width, page.canvas.height]:
        found = f'"{written[:80]}"' if written else "none"
        advice = "; scale all that is drawn with it" if page.box != page.slide else ""
        yield Issue(f'viewBox mismatch: expected "{page.canvas.view_box}", found {found}{advice}', "canvas",
                    blocking=True)


def declares_role(page: CheckedPage) -> Iterator[Issue]:
    if not page.document.root.get("data-pptx-page-role", "").strip():
        yield Issue('missing root data-pptx-page-role: write the type of the page, such as "content"', "page-role",
                    blocking=True)


def draws_its_ground(page: CheckedPage) -> Iterator[Issue]:
    """Refuses a coloured ground that only browsers paint: on the white slide its light text wouldn't be seen."""
    style = page.placed[0].style
    written = style.get("background-color") or style.get("background") or "none"
    color = TRANSPARENT if written == "none" else parse_color(written)
    behind = next(page.drawing.leaves, None)
    is_seen = not color or color.alpha > 0 and color.rgb != WHITE.rgb
    if is_seen and not (behind and behind.bounds.contains(page.slide, 1.0)):
        fill = f"#{color.rgb}" if color else "..."
        yield Issue("slides don't show the background of the root: begin with"
                    f' <rect width="{page.canvas.width}" height="{page.canvas.height}" fill="{fill}"/>', "canvas",
                    blocking=True)
