"""Pictures of a document, saved beside its Markdown for slides to use."""
import io
import shutil
from collections.abc import Callable
from contextlib import suppress
from pathlib import Path

from PIL import Image

from .patience import OutOfPatience, Patience

MOST_PICTURES = 60
SLOW_SECONDS = 3.0
"""For all pictures together that take longer than usual."""
SMALLEST_SIDE = 100
FEWEST_BYTES = 5 << 10
LONGEST_SIDE = 3000
MOST_PIXELS = 60_000_000
LARGE = 800_000
"""Pixels from which on a photograph as PNG takes too much room and time."""


class PictureFolder:
    def __init__(self, markdown: Path) -> None:
        self._folder = markdown.with_name(f"{markdown.stem}_files")
        self._count = 0
        self._patience = Patience(SLOW_SECONDS)
        if self._folder.is_dir() and not self._folder.is_symlink():
            shutil.rmtree(self._folder)

    @property
    def is_full(self) -> bool:
        return self._count >= MOST_PICTURES or self._patience.is_over

    def save(self, read: Callable[[], bytes | Image.Image]) -> str | None:
        """The address of a picture in the Markdown. One that can't be read, or is a mere ornament, gets none."""
        data, ending = b"", ""
        if not self.is_full:
            with suppress(Exception, OutOfPatience), self._patience.step():
                data, ending = _as_file(read())
        if len(data) < FEWEST_BYTES:
            return None
        self._folder.mkdir(parents=True, exist_ok=True)
        self._count += 1
        name = f"image-{self._count:02d}{ending}"
        # A full disk is no fault of the picture, and ends the conversion.
        (self._folder / name).write_bytes(data)
        return f"{self._folder.name}/{name}"


def _as_file(found: bytes | Image.Image) -> tuple[bytes, str]:
    image = Image.open(io.BytesIO(found)) if isinstance(found, bytes) else found
    if min(image.size) < SMALLEST_SIDE or image.width * image.height > MOST_PIXELS:
        return b"", ""
    is_large = max(image.size) > LONGEST_SIDE
    if isinstance(found, bytes) and not is_large and (image.format, image.mode) in _kept:
        return found, _kept[image.format, image.mode]
    if is_large:
        image.thumbnail((LONGEST_SIDE, LONGEST_SIDE))
    has_holes = "A" in image.mode or "transparency" in image.info
    image = image.convert("RGBA" if has_holes else "RGB")
    file = io.BytesIO()
    if image.width * image.height > LARGE and not has_holes:
        image.save(file, "JPEG", quality=88)
        return file.getvalue(), ".jpg"
    image.save(file, "PNG", compress_level=4)
    return file.getvalue(), ".png"


_kept = {
    ("JPEG", "RGB"): ".jpg",
    ("JPEG", "L"): ".jpg",
    **{("PNG", mode): ".png" for mode in ("RGB", "RGBA", "L", "LA", "P", "1")},
}
