"""Pictures that a page names, read from its project and made fit for an office file."""
import base64
import binascii
import io
import re
from pathlib import Path
from typing import NamedTuple
from urllib.parse import unquote_to_bytes

from ..project_file import FileRefused, read_project_file

LONGEST_SIDE = 4000
MOST_PIXELS = 120_000_000
"""More can't be decoded in reasonable memory; a small file may claim to be that large."""
KEPT = {"PNG": "png", "JPEG": "jpeg", "GIF": "gif"}
CONVERTED = frozenset({"WEBP", "BMP", "TIFF", "ICO", "PPM"})
DIRECTORY_SIGN = b"PK\x01\x02"
"""Programs that look through a deck for its directory must not find another one inside a picture."""

_data_uri = re.compile(r"data:([\w/+.-]*)((?:;[\w=.-]+)*),", re.I | re.ASCII)


class Media(NamedTuple):
    data: bytes
    extension: str
    width: int
    height: int


class Pictures:
    """Reads the pictures of one project, each once."""

    def __init__(self, project: Path, folder: Path) -> None:
        self._project, self._folder = project, folder
        self._known: dict[str, Media | bytes | FileRefused] = {}

    def load(self, reference: str) -> Media | bytes:
        """The picture behind a reference, or the text of an SVG one. Raises `FileRefused`."""
        if reference not in self._known:
            try:
                self._known[reference] = fitting(self._read(reference))
            except FileRefused as refusal:
                self._known[reference] = refusal
        found = self._known[reference]
        if isinstance(found, FileRefused):
            raise found
        return found

    def _read(self, reference: str) -> bytes:
        if match := _data_uri.match(reference):
            return _data_content(reference[match.end() :], "base64" in match[2].lower())
        path = reference.split("?")[0].split("#")[0]
        if not path or re.match(r"[a-z][a-z0-9+.-]*:|[/\\]", path, re.I):
            raise FileRefused("is not a relative path")
        try:
            name = unquote_to_bytes(path).decode()
        except UnicodeDecodeError as error:
            raise FileRefused("file not found") from error
        return read_project_file(self._project, self._folder / name)


def _data_content(text: str, is_base64: bool) -> bytes:
    if not is_base64:
        return unquote_to_bytes(text)
    try:
        return base64.b64decode("".join(unquote_to_bytes(text).decode("ascii", "replace").split()) + "==")
    except (binascii.Error, ValueError) as error:
        raise FileRefused("is damaged") from error


def fitting(data: bytes) -> Media | bytes:
    """A picture as office files and pages can hold it, or the text of an SVG one. Raises `FileRefused`."""
    if data.lstrip(b"\xef\xbb\xbf \t\r\n")[:5].lower() in (b"<?xml", b"<svg ", b"<svg>", b"<!--"):
        return data
    from PIL import Image, ImageOps

    try:
        with Image.open(io.BytesIO(data), formats=[*KEPT, *CONVERTED]) as picture:
            width, height = picture.size
            if width * height > MOST_PIXELS:
                raise FileRefused(f"is too large: {width} × {height} pixels")
            turned = picture.format == "JPEG" and picture.getexif().get(0x0112, 1) != 1
            if (
                picture.format in KEPT
                and max(width, height) <= LONGEST_SIDE
                and not turned
                and DIRECTORY_SIGN not in data
            ):
                return Media(data, KEPT[picture.format], width, height)
            if picture.format == "JPEG":
                picture.draft("RGB", (LONGEST_SIDE, LONGEST_SIDE))
            upright = ImageOps.exif_transpose(picture)
            upright.thumbnail((LONGEST_SIDE, LONGEST_SIDE))
            return encoded(upright, "JPEG" if picture.format == "JPEG" else "PNG")
    except FileRefused:
        raise
    except Exception as error:  # Pillow's readers raise nearly anything on damaged files.
        raise FileRefused("format not supported") from error


def blurred(media: Media, deviation: float) -> Media:
    """The picture as a filter blurs it, `deviation` being in its own pixels."""
    from PIL import Image, ImageFilter

    with Image.open(io.BytesIO(media.data)) as picture:
        smooth = picture.convert("RGBA" if "A" in picture.mode or "transparency" in picture.info else "RGB")
        # Pillow crashes the interpreter on radii without measure, and nothing of a picture is left long before.
        blur = ImageFilter.GaussianBlur(min(deviation, max(picture.size)))
        return encoded(smooth.filter(blur), "JPEG" if media.extension == "jpeg" else "PNG")


def encoded(picture, kind: str = "PNG") -> Media:
    """A Pillow image as a file."""
    if kind == "JPEG":
        picture = picture.convert("RGB")
    elif picture.mode not in ("RGB", "RGBA", "L", "LA", "P"):
        picture = picture.convert("RGBA")
    buffer = io.BytesIO()
    picture.save(buffer, kind, **({"quality": 90} if kind == "JPEG" else {}))
    return Media(buffer.getvalue(), kind.lower(), *picture.size)
