"""How a picture with a size of its own is laid into a box."""
from ..svg.matrix import Matrix
from .geometry import Box

SHARES = {"Min": 0.0, "Mid": 0.5, "Max": 1.0}


def fitted(content: Box, target: Box, aspect: str | None) -> Matrix:
    """The transform from the content's coordinates to those of the target, after `preserveAspectRatio`."""
    words = (aspect or "xMidYMid meet").split()
    across, down = target.width / content.width, target.height / content.height
    if words[0] == "none":
        return Matrix(across, 0, 0, down, target.x - content.x * across, target.y - content.y * down)
    scale = max(across, down) if words[-1] == "slice" else min(across, down)
    x = target.x + (target.width - content.width * scale) * SHARES.get(words[0][1:4], 0.5)
    y = target.y + (target.height - content.height * scale) * SHARES.get(words[0][5:8], 0.5)
    return Matrix(scale, 0, 0, scale, x - content.x * scale, y - content.y * scale)


def unit_box(box: Box) -> Matrix:
    """From shares of a box to its coordinates."""
    return Matrix(box.width, 0.0, 0.0, box.height, box.x, box.y)
