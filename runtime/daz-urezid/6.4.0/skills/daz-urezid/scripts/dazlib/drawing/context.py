"""What an element takes over from those around it, besides its style."""
from typing import NamedTuple

from ..svg.matrix import Matrix
from ..svg.style import Style
from .clip import Region
from .items import Effect
from .mask import Fade


class Context(NamedTuple):
    style: Style
    matrix: Matrix
    """To page coordinates."""
    opacity: float = 1.0
    seen: Region | None = None
    """The area that clip paths leave; None when there are none."""
    fade: Fade | None = None
    """The gradient of a mask."""
    effects: tuple[Effect, ...] = ()
    link: str = ""
    depth: int = 0
