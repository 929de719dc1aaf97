"""SVG text as text boxes that people can go on writing in."""
import math
from collections.abc import Sequence
from dataclasses import replace

from ..fonts import office_names
from ..svg.document import Document, Element
from ..svg.matrix import IDENTITY, scaling
from .context import Context
from .fill import Fills
from .geometry import Box, frame, union
from .items import ANCHORS, Label, Paragraph, Run, SetLine, TextBox
from .line_height import SINGLE
from .paint import Stroke
from .text_layout import Line, Piece, lines_of
from .text_setting import Passage, same_paragraph, set_text, upright

UNNOTICED = 0.06
"""Spacing between characters that nobody sees, in font sizes."""


def text_boxes(document: Document, element: Element, here: Context, label: Label, fills: Fills) -> list[TextBox]:
    """The text boxes that show a `text` element: one, unless its lines lie too far apart for that."""
    lines = lines_of(document, element, here.style) if here.matrix.scale else []
    if here.style.get("writing-mode", "horizontal-tb").startswith(("vertical", "tb")):
        return [_column(line, here, label, fills) for line in lines]
    return [_text_box(block, here, label, fills) for block in _blocks(lines)]


def _blocks(lines: Sequence[Line]) -> list[list[list[Line]]]:
    """Text boxes, each a list of paragraphs, each a list of lines."""
    blocks: list[list[list[Line]]] = []
    for line in lines:
        if not blocks or not _continues(blocks[-1], line):
            blocks.append([[line]])
        elif line.begins_paragraph or not same_paragraph(blocks[-1][-1], line):
            blocks[-1].append([line])
        else:
            blocks[-1][-1].append(line)
    return blocks


def _continues(block: list[list[Line]], line: Line) -> bool:
    """Whether a line stands below the block as the next line of the same text would."""
    first, last = block[0][0], block[-1][-1]
    step = line.y - last.y
    indent = line.x - first.x
    room = 4 * line.size if line.anchor == "start" else 0.5
    return (
        line.anchor == first.anchor and 0.6 * line.size < step < 4 * max(line.size, last.size) and -0.5 < indent <= room
    )


def _text_box(block: list[list[Line]], here: Context, label: Label, fills: Fills) -> TextBox:
    scale, lines = here.matrix.scale, [line for group in block for line in group]
    ink = union(Box(line.left, line.y - 0.8 * line.size, line.width, line.size) for line in lines)
    # What is left of the transform when lines are measured in pixels of the page: turns and moves.
    matrix = here.matrix @ scaling(1 / scale, 1 / scale)
    is_level = math.dist(matrix[:4], IDENTITY[:4]) < 1e-4
    x, y = matrix[4:] if is_level else (0.0, 0.0)
    passages = [
        Passage(
            [
                SetLine(
                    line_runs(line, ink, here, fills),
                    line.x * scale + x,
                    line.y * scale + y,
                    line.size * scale,
                    line.width * scale,
                    line.trailing * scale,
                    line.anchor,
                    line.begins_paragraph,
                )
                for line in group
            ]
        )
        for group in block
    ]
    text = set_text(label, passages, IDENTITY if is_level else matrix)
    if is_level:
        text.setting = tuple(line for passage in passages for line in passage.lines)
    return text


def _column(line: Line, here: Context, label: Label, fills: Fills) -> TextBox:
    """Text from top to bottom, centred on its line."""
    above = (line.width + line.trailing) * ANCHORS[line.anchor]
    box = Box(line.x - SINGLE * line.size / 2, line.y - above, SINGLE * line.size, line.width)
    paragraph = Paragraph([line_runs(line, box, here, fills)], line.anchor)
    return TextBox(label, upright(box, here.matrix), [paragraph], vertical=True, ink=frame(box, here.matrix).box)


def line_runs(line: Line, ink: Box, here: Context, fills: Fills) -> list[Run]:
    """The runs of a line. Room between two becomes spacing behind the last character of the first."""
    runs: list[Run] = []
    for i, piece in enumerate(line.pieces):
        run = _run(piece, line.raised[i], ink, here, fills)
        gap = line.gaps[i + 1] * here.matrix.scale if i + 1 < len(line.pieces) else 0.0
        each = gap / len(run.text) if abs(gap) >= 0.5 else 0.0
        if abs(each) <= UNNOTICED * run.size:
            # Nobody wants to edit a number in two pieces.
            runs.append(replace(run, spacing=run.spacing + each))
            continue
        if len(run.text) > 1:
            runs.append(replace(run, text=run.text[:-1]))
        runs.append(replace(run, text=run.text[-1], spacing=run.spacing + gap))
    return runs


def _run(piece: Piece, raised: float, ink: Box, here: Context, fills: Fills) -> Run:
    style, scale = piece.style, here.matrix.scale
    latin, east_asian = office_names(tuple(style.families))
    opacity = here.opacity * (1.0 if style is here.style else style.share("opacity"))
    outline = fills.paint(style, "stroke", ink, here.matrix, opacity)
    width = style.length("stroke-width")
    decoration = style.get("text-decoration", "")
    small = "small-caps" in f"{style.get('font-variant')} {style.get('font-variant-caps')}"
    return Run(
        piece.text,
        latin,
        east_asian,
        piece.size * scale,
        fills.paint(style, "fill", ink, here.matrix, opacity),
        bold=style.weight >= 600,
        italic=style.get("font-style", "normal") != "normal",
        underline="underline" in decoration,
        strike="line-through" in decoration,
        capitals="all" if style.get("text-transform") == "uppercase" else "small" if small else "",
        spacing=piece.spacing * scale,
        raised=raised / piece.size if abs(raised) >= 0.1 * piece.size else 0.0,
        outline=Stroke(outline, (1.0 if width is None else width) * scale) if outline and width != 0 else None,
        effects=here.effects,
        link=piece.link,
    )
