"""Pictures laid into their boxes: cropped, fitted or stretched."""
from ..svg.document import Element
from ..svg.style import Style
from .context import Context
from .geometry import Box, frame
from .items import Blur, Label, Picture
from .media import Media, blurred
from .view import fitted


def image_box(style: Style, page: Box, natural: tuple[float, float]) -> Box:
    """The box of an `image`. A side that isn't given follows from the other and the picture's own shape."""
    x, y = style.length("x", page.width) or 0.0, style.length("y", page.height) or 0.0
    width, height = style.length("width", page.width), style.length("height", page.height)
    if width is None and height is None:
        width, height = natural
    elif width is None:
        width = height * natural[0] / natural[1]
    elif height is None:
        height = width * natural[1] / natural[0]
    return Box(x, y, width, height)


def placed_picture(media: Media, element: Element, here: Context, label: Label, page: Box) -> Picture | None:
    box = image_box(here.style, page, (media.width, media.height))
    if min(box.width, box.height) <= 0 or not here.matrix.determinant:
        return None
    content = Box(0, 0, media.width, media.height)
    matrix = fitted(content, box, element.get("preserveAspectRatio"))
    whole = Box(matrix.e, matrix.f, media.width * matrix.a, media.height * matrix.d)
    shown = whole.overlap(box) or box
    crop = (
        (shown.x - whole.x) / whole.width,
        (shown.y - whole.y) / whole.height,
        (whole.right - shown.right) / whole.width,
        (whole.bottom - shown.bottom) / whole.height,
    )
    if deviation := next((effect.deviation for effect in here.effects if isinstance(effect, Blur)), 0.0):
        media = blurred(media, deviation / here.matrix.scale / matrix.scale)
    return Picture(
        label, frame(shown, here.matrix), media.data, media.extension, crop, effects=here.effects, opacity=here.opacity
    )
