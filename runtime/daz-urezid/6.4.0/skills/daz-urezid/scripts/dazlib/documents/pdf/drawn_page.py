"""What a page draws: pieces of text and pictures, each with its place."""
import math
import time
from contextlib import suppress
from typing import Any, NamedTuple

from pdfminer.pdfinterp import PDFResourceManager
from pdfminer.pdfpage import PDFPage
from pdfminer.pdftypes import PDFObjRef, PDFStream, dict_value, list_value, resolve1, stream_value
from pdfminer.psparser import literal_name

from ...svg.matrix import IDENTITY, Matrix, scaling, translation
from .content import Operand, operators
from .letters import Letters, Run, TextState, set_text
from .rules import MOST_POINTS, Path, Rule

INVISIBLE = 3
"""The way to draw text that only programs are to find, such as the words of a scan."""
DEEPEST = 12
"""Drawings may hold drawings, and hostile ones themselves."""
SLANTED = math.radians(8)
"""Texts across a page are stamps such as "DRAFT"."""
MOST_SAVED = 1000
UNSEEN = 2 | 32
"""The marks of fields that aren't shown."""


class Piece(NamedTuple):
    """Letters that were drawn side by side. Coordinates are points, and y grows upwards."""

    text: str
    left: float
    base: float
    right: float
    size: float
    is_bold: bool = False
    turned: int = 0
    """By how many quarters its direction is turned to the left. Its coordinates are turned back."""
    is_hidden: bool = False


class Picture(NamedTuple):
    stream: PDFStream
    left: float
    bottom: float
    right: float
    top: float


class DrawnPage(NamedTuple):
    width: float
    height: float
    pieces: list[Piece]
    pictures: list[Picture]
    rules: list[Rule]


class PageReader:
    """Follows the drawing of pages as far as texts and pictures need it."""

    def __init__(self) -> None:
        self._fonts = PDFResourceManager()
        self._letters: dict[object, Letters | None] = {}
        self._own_fonts: list[object] = []
        """Those without a number, kept so that no other one gets their place in memory."""
        self._deadline = 0.0

    def read(self, page: PDFPage, longest_seconds: float) -> DrawnPage:
        self._deadline = time.monotonic() + longest_seconds
        matrix, width, height = _upright(page)
        drawn = DrawnPage(width, height, [], [], [])
        streams = [stream_value(content).get_data() for content in page.contents]
        drawing = _Drawing(self, drawn, dict_value(page.resources), matrix, 0)
        drawing.follow(b"\n".join(streams))
        for field in list_value(page.annots or []):
            # What people have filled in lies on the page and not in it.
            with suppress(Exception):
                drawing.add_field(dict_value(field), matrix)
        return drawn

    @property
    def is_late(self) -> bool:
        return time.monotonic() > self._deadline

    def letters(self, font: object) -> Letters | None:
        key = font.objid if isinstance(font, PDFObjRef) else id(font)
        if key not in self._letters:
            self._own_fonts.append(font)
            self._letters[key] = None
            # A damaged font costs its own words only.
            with suppress(Exception):
                self._letters[key] = Letters(self._fonts.get_font(None, dict_value(font)))
        return self._letters[key]


def _upright(page: PDFPage) -> tuple[Matrix, float, float]:
    """The way from the page's own coordinates to those of the page as people hold it, and its size."""
    x0, y0, x1, y1 = (float(resolve1(number)) for number in page.cropbox or page.mediabox)
    left, right, bottom, top = min(x0, x1), max(x0, x1), min(y0, y1), max(y0, y1)
    width, height = right - left, top - bottom
    to_corner = translation(-left, -bottom)
    quarters = round(float(page.rotate or 0) / 90) % 4
    turn = (
        IDENTITY,
        Matrix(0, -1, 1, 0, 0, width),
        Matrix(-1, 0, 0, -1, width, height),
        Matrix(0, 1, -1, 0, height, 0),
    )[quarters]
    return turn @ to_corner, *((height, width) if quarters % 2 else (width, height))


class _Drawing:
    def __init__(
        self, reader: PageReader, page: DrawnPage, resources: dict[str, Any], matrix: Matrix, depth: int
    ) -> None:
        self._reader = reader
        self._page = page
        self._resources = resources
        self._depth = depth
        self._matrix = matrix
        self._state = TextState()
        self._saved: list[tuple[Matrix, TextState]] = []
        self._line = self._text = IDENTITY
        self._marked: list[tuple[int, str | None]] = []
        self._path = Path()
        self._points = 0

    def follow(self, data: bytes) -> None:
        for count, (operator, operands) in enumerate(operators(data)):
            action = _actions.get(operator)
            if action:
                # Operators without what they need are passed over, as all programs do.
                with suppress(ArithmeticError, AttributeError, LookupError, TypeError, ValueError):
                    action(self, *operands)
            if count % 2048 == 2047 and self._reader.is_late:
                return

    def save(self, *_: Operand) -> None:
        if len(self._saved) < MOST_SAVED:
            self._saved.append((self._matrix, self._state))

    def restore(self, *_: Operand) -> None:
        if self._saved:
            self._matrix, self._state = self._saved.pop()

    def transform(self, *numbers: float) -> None:
        self._matrix = self._matrix @ Matrix(*numbers)

    def begin_text(self, *_: Operand) -> None:
        self._line = self._text = IDENTITY

    def set_font(self, name: str, size: float) -> None:
        font = dict_value(self._resources["Font"])[name]
        self._state = self._state._replace(letters=self._reader.letters(font), size=size)

    def set_leading_and_move(self, x: float, y: float) -> None:
        self._state = self._state._replace(leading=-y)
        self.move(x, y)

    def move(self, x: float, y: float) -> None:
        self._line = self._text = self._line @ translation(x, y)

    def place(self, *numbers: float) -> None:
        self._line = self._text = Matrix(*numbers)

    def next_line(self, *_: Operand) -> None:
        self.move(0.0, -self._state.leading)

    def show_on_next_line(self, text: bytes) -> None:
        self.next_line()
        self.show(text)

    def show_spaced(self, word_space: float, letter_space: float, text: bytes) -> None:
        self._state = self._state._replace(word_space=word_space, letter_space=letter_space)
        self.show_on_next_line(text)

    def show(self, *parts: float | bytes) -> None:
        state = self._state
        if not state.letters:
            return
        runs, length = set_text(parts, state)
        matrix = self._matrix @ self._text @ translation(0.0, state.rise)
        for run in runs:
            self._add(run, matrix)
        self._text = self._text @ (translation(0.0, length) if state.letters.is_vertical else translation(length, 0.0))

    def _add(self, run: Run, matrix: Matrix) -> None:
        state = self._state
        if not run.text:
            return
        if state.letters.is_vertical:
            (x0, y0), (x1, y1) = matrix.apply(0.0, run.begin), matrix.apply(0.0, run.end)
            direction, height = math.atan2(-matrix.d, -matrix.c), math.hypot(matrix.a, matrix.b)
        else:
            (x0, y0), (x1, y1) = matrix.apply(run.begin, 0.0), matrix.apply(run.end, 0.0)
            direction, height = math.atan2(matrix.b, matrix.a), math.hypot(matrix.c, matrix.d)
        if state.size < 0:
            direction += math.pi
        quarters = round(direction / (math.pi / 2))
        if abs(direction - quarters * math.pi / 2) > SLANTED or not self._is_on_page((x0 + x1) / 2, (y0 + y1) / 2):
            return
        along, up = ((1, 0), (0, 1), (-1, 0), (0, -1))[quarters % 4]
        left, right = sorted((x0 * along + y0 * up, x1 * along + y1 * up))
        self._page.pieces.append(
            Piece(
                run.text,
                left,
                y0 * along - x0 * up,
                right,
                height * abs(state.size),
                state.letters.is_bold,
                quarters % 4,
                state.mode == INVISIBLE,
            )
        )

    def begin_path(self, x: float, y: float) -> None:
        self._path.begin(self._matrix.apply(x, y))

    def draw_line(self, x: float, y: float) -> None:
        self._path.go_to(self._matrix.apply(x, y))

    def draw_curve(self, *numbers: float) -> None:
        # The path goes on behind it, where no border of a table can be.
        self._path.begin(self._matrix.apply(*numbers[-2:]))

    def draw_rectangle(self, x: float, y: float, width: float, height: float) -> None:
        self._path.rectangle(self._matrix, x, y, width, height)

    def close_path(self, *_: Operand) -> None:
        self._path.close()

    def stroke(self, *_: Operand) -> None:
        self._paint_path(True)

    def fill(self, *_: Operand) -> None:
        self._paint_path(False)

    def _paint_path(self, is_stroked: bool) -> None:
        self._points += sum(map(len, self._path.parts))
        if self._points <= MOST_POINTS:
            self._page.rules.extend(self._path.rules(is_stroked))
        self._path = Path()

    def drop_path(self, *_: Operand) -> None:
        self._path = Path()

    def _is_on_page(self, x: float, y: float) -> bool:
        return -2 <= x <= self._page.width + 2 and -2 <= y <= self._page.height + 2

    def paint(self, name: str) -> None:
        stream = stream_value(dict_value(self._resources["XObject"])[name])
        kind = literal_name(stream["Subtype"])
        if kind == "Image":
            corners = [self._matrix.apply(x, y) for x in (0, 1) for y in (0, 1)]
            (left, right), (bottom, top) = ((min(numbers), max(numbers)) for numbers in zip(*corners))
            self._page.pictures.append(Picture(stream, left, bottom, right, top))
        elif kind == "Form":
            self._draw_form(stream, self._matrix)

    def _draw_form(self, stream: PDFStream, place: Matrix) -> None:
        if self._depth < DEEPEST and not self._reader.is_late:
            resources = dict_value(stream["Resources"]) if "Resources" in stream else self._resources
            inner = _Drawing(self._reader, self._page, resources, place @ _matrix_of(stream), self._depth + 1)
            inner.follow(stream.get_data())

    def add_field(self, field: dict[str, Any], page: Matrix) -> None:
        """Draws what a form field, a stamp or a typed remark looks like, in its place on the page."""
        looks = resolve1(dict_value(field["AP"])["N"])
        stream = looks if isinstance(looks, PDFStream) else stream_value(looks[literal_name(field["AS"])])
        if int(resolve1(field.get("F", 0))) & UNSEEN:
            return
        left, bottom, right, top = (float(resolve1(number)) for number in list_value(stream["BBox"]))
        corners = [_matrix_of(stream).apply(x, y) for x in (left, right) for y in (bottom, top)]
        (x0, x1), (y0, y1) = ((min(numbers), max(numbers)) for numbers in zip(*corners))
        a, b, c, d = (float(resolve1(number)) for number in list_value(field["Rect"]))
        grown = scaling(abs(c - a) / ((x1 - x0) or 1.0), abs(d - b) / ((y1 - y0) or 1.0))
        self._draw_form(stream, page @ translation(min(a, c), min(b, d)) @ grown @ translation(-x0, -y0))

    def begin_marked(self, *operands: Operand) -> None:
        """Some programs draw letters without meaning and write beside them what they say."""
        words = dict(zip(operands[1::2], operands[2::2])).get("ActualText")
        self._marked.append((len(self._page.pieces), _decoded(words) if isinstance(words, bytes) else None))

    def end_marked(self, *_: Operand) -> None:
        start, words = self._marked.pop()
        drawn = self._page.pieces[start:]
        if words is not None and drawn and len({piece.turned for piece in drawn}) == 1:
            self._page.pieces[start:] = [drawn[0]._replace(text=words, right=max(piece.right for piece in drawn))]


def _matrix_of(stream: PDFStream) -> Matrix:
    return Matrix(*(float(resolve1(number)) for number in list_value(stream.get("Matrix", list(IDENTITY)))))


def _decoded(text: bytes) -> str:
    return text[2:].decode("utf-16-be", "ignore") if text.startswith(b"\xfe\xff") else text.decode("latin-1")


def _setter(field: str, factor: float = 1.0):
    def set_field(drawing: _Drawing, value: float) -> None:
        drawing._state = drawing._state._replace(**{field: value * factor})

    return set_field


_actions = {
    b"q": _Drawing.save,
    b"Q": _Drawing.restore,
    b"cm": _Drawing.transform,
    b"BT": _Drawing.begin_text,
    b"Tf": _Drawing.set_font,
    b"Td": _Drawing.move,
    b"TD": _Drawing.set_leading_and_move,
    b"Tm": _Drawing.place,
    b"T*": _Drawing.next_line,
    b"Tj": _Drawing.show,
    b"TJ": _Drawing.show,
    b"'": _Drawing.show_on_next_line,
    b'"': _Drawing.show_spaced,
    b"Tc": _setter("letter_space"),
    b"Tw": _setter("word_space"),
    b"Tz": _setter("stretch", 0.01),
    b"TL": _setter("leading"),
    b"Ts": _setter("rise"),
    b"Tr": _setter("mode"),
    b"m": _Drawing.begin_path,
    b"l": _Drawing.draw_line,
    b"c": _Drawing.draw_curve,
    b"v": _Drawing.draw_curve,
    b"y": _Drawing.draw_curve,
    b"re": _Drawing.draw_rectangle,
    b"h": _Drawing.close_path,
    b"n": _Drawing.drop_path,
    **dict.fromkeys((b"S", b"s", b"B", b"B*", b"b", b"b*"), _Drawing.stroke),
    **dict.fromkeys((b"f", b"F", b"f*"), _Drawing.fill),
    b"Do": _Drawing.paint,
    b"BMC": _Drawing.begin_marked,
    b"BDC": _Drawing.begin_marked,
    b"EMC": _Drawing.end_marked,
}
