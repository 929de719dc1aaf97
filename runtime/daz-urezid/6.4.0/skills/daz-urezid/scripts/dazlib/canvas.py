"""The slide formats: one table for prompts, checks and decks."""
from typing import NamedTuple

from .command import Failure

EMU_PER_PIXEL = 9525
"""Office measures in English Metric Units; an SVG unit is a pixel of 1/96 inch."""


class Canvas(NamedTuple):
    name: str
    width: int
    height: int

    @property
    def view_box(self) -> str:
        return f"0 0 {self.width} {self.height}"


CANVASES = {canvas.name: canvas for canvas in (Canvas("ppt169", 1280, 720), Canvas("ppt43", 960, 720))}


def canvas_like(page: tuple[float, float, float, float]) -> Canvas:
    """The one that comes nearest to the shape of a page, given by its `viewBox`."""
    _, _, width, height = page
    return min(CANVASES.values(), key=lambda canvas: abs(canvas.width / canvas.height - width / height))


def canvas_named(name: str) -> Canvas:
    if name not in CANVASES:
        raise Failure(f"unknown canvas format: {name[:40]}")
    return CANVASES[name]
