"""Pictures of a page as Pillow knows them. Each is read by itself, so that a damaged one costs nothing else."""
import io

from PIL import Image, ImageChops
from pdfminer.pdftypes import PDFStream, list_value, resolve1, stream_value
from pdfminer.psparser import PSLiteral, literal_name

from .samples import samples

MOST_PIXELS = 60_000_000
FILES = {"DCTDecode", "DCT", "JPXDecode"}
"""Pictures that stand in the document as whole files."""
UNREAD = {"CCITTFaxDecode", "CCF", "JBIG2Decode"}
"""Only scanned pages are kept like this."""
_modes = {1: "L", 3: "RGB", 4: "CMYK"}
_spaces = {
    **dict.fromkeys(("DeviceGray", "G", "CalGray"), 1),
    **dict.fromkeys(("DeviceRGB", "RGB", "CalRGB"), 3),
    **dict.fromkeys(("DeviceCMYK", "CMYK"), 4),
}


def read_picture(stream: PDFStream) -> Image.Image | bytes:
    """Raises an error of any kind when the picture can't be read."""
    image = _picture(stream)
    mask = resolve1(stream.get("SMask"))
    if not isinstance(mask, PDFStream):
        return image
    opened = _opened(image)
    alpha = _opened(_picture(mask)).convert("L").resize(opened.size)
    if alpha.getextrema() == (255, 255):
        return image
    opened = opened.convert("RGB")
    opened.putalpha(alpha)
    return opened


def _opened(image: Image.Image | bytes) -> Image.Image:
    return Image.open(io.BytesIO(image)) if isinstance(image, bytes) else image


def size_of(stream: PDFStream) -> tuple[int, int]:
    return int(resolve1(stream.get("Width", 0))), int(resolve1(stream.get("Height", 0)))


def _picture(stream: PDFStream) -> Image.Image | bytes:
    names = {literal_name(name) for name, _ in stream.get_filters()}
    width, height = size_of(stream)
    if names & UNREAD or width * height > MOST_PIXELS:
        raise ValueError("not a picture for slides")
    if names & FILES:
        return stream.get_data()
    return _from_samples(stream, width, height)


def _from_samples(stream: PDFStream, width: int, height: int) -> Image.Image:
    data = samples(stream, height)
    bits = 1 if resolve1(stream.get("ImageMask")) else int(resolve1(stream.get("BitsPerComponent", 8)))
    space = resolve1(stream.get("ColorSpace", PSLiteral("DeviceGray")))
    count, colors = _color_space(space)
    if bits == 16:
        data, bits = data[::2], 8
    if bits < 8:
        data = _widened(data, bits, width * count, height, is_index=colors is not None)
    if colors is not None:
        image = Image.frombytes("P", (width, height), data)
        image.putpalette(colors)
        return image.convert("RGB")
    image = Image.frombytes(_modes[count], (width, height), data)
    decode = [float(resolve1(number)) for number in list_value(stream.get("Decode", []))]
    return ImageChops.invert(image) if decode and decode[0] > decode[1] else image


def _color_space(space: object) -> tuple[int, bytes | None]:
    """How many numbers each point has, and for those that number their colours, these as RGB."""
    if not isinstance(space, list):
        return _spaces[literal_name(space)], None
    kind = literal_name(resolve1(space[0]))
    if kind == "ICCBased":
        return int(resolve1(stream_value(space[1])["N"])), None
    if kind in ("Indexed", "I"):
        count, _ = _color_space(resolve1(space[1]))
        table = resolve1(space[3])
        table = table.get_data() if isinstance(table, PDFStream) else bytes(table)
        table = table[: len(table) // count * count]
        return 1, Image.frombytes(_modes[count], (len(table) // count, 1), table).convert("RGB").tobytes()
    return _spaces[kind], None


def _widened(data: bytes, bits: int, numbers: int, height: int, is_index: bool) -> bytes:
    """A byte for each number; every row begins at a new byte."""
    most = (1 << bits) - 1
    factor = 1 if is_index else 255 // most
    table = [
        bytes(((byte >> shift) & most) * factor for shift in range(8 - bits, -1, -bits)) for byte in range(256)
    ]
    row = -(-numbers * bits // 8)
    return b"".join(
        b"".join(table[byte] for byte in data[at * row : (at + 1) * row])[:numbers] for at in range(height)
    )
