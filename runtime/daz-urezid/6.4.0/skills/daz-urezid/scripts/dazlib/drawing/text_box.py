"""SVG text as text boxes that people can go on writing in."""
from collections.abc import Sequence
from dataclasses import replace

from ..fonts import office_names
from ..svg.document import Document, Element
from ..svg.matrix import Matrix
from .context import Context
from .fill import Fills
from .geometry import Box, Frame, frame, union
from .items import Label, Paragraph, Run, TextBox
from .line_height import SINGLE, first_baseline, next_baseline
from .paint import Stroke
from .text_layout import ANCHORS, Line, Piece, lines_of


def text_boxes(document: Document, element: Element, here: Context, label: Label, fills: Fills) -> list[TextBox]:
    """The text boxes that show a `text` element: one, unless its lines lie too far apart for that."""
    lines = lines_of(document, element, here.style)
    if here.style.get("writing-mode", "horizontal-tb").startswith(("vertical", "tb")):
        return [_column(line, here, label, fills) for line in lines]
    return [_text_box(block, here, label, fills) for block in _blocks(lines)]


def widened(text: TextBox, room: Box) -> None:
    """Lets a placeholder's text reach as far as its room, so that longer words can be written into it."""
    box = text.frame.box
    left, right = max(0.0, box.x - room.x), max(0.0, room.right - box.right)
    left, right = {"start": (0.0, right), "end": (left, 0.0)}.get(text.paragraphs[0].align, (min(left, right),) * 2)
    text.frame = text.frame._replace(box=box._replace(x=box.x - left, width=box.width + left + right))


def _blocks(lines: Sequence[Line]) -> list[list[list[Line]]]:
    """Text boxes, each a list of paragraphs, each a list of lines."""
    blocks: list[list[list[Line]]] = []
    for line in lines:
        if not blocks or not _continues(blocks[-1], line):
            blocks.append([[line]])
        elif line.begins_paragraph or not _same_paragraph(blocks[-1][-1], line):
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


def _same_paragraph(paragraph: list[Line], line: Line) -> bool:
    first, last = paragraph[0], paragraph[-1]
    if abs(line.size - first.size) > 0.02 * first.size:
        return False
    if len(paragraph) == 1:
        return True
    pitch = paragraph[1].y - first.y
    return abs(line.y - last.y - pitch) <= 0.75 and abs(line.x - paragraph[1].x) <= 0.5


def _text_box(block: list[list[Line]], here: Context, label: Label, fills: Fills) -> TextBox:
    lines = [line for group in block for line in group]
    first, scale = lines[0], here.matrix.scale
    ink = union(Box(line.left, line.y - 0.8 * line.size, line.width, line.size) for line in lines)
    paragraphs = []
    height = 0.0
    for group, above in zip(block, [None, *(group[-1] for group in block)]):
        spacing, before = _spacing(group, above)
        height += before + SINGLE * group[0].size * spacing * len(group)
        rest = group[min(1, len(group) - 1)]
        paragraphs.append(
            Paragraph(
                [_runs(line, ink, here, fills) for line in group],
                first.anchor,
                spacing,
                before * scale,
                (rest.x - first.x) * scale,
                (group[0].x - rest.x) * scale,
            )
        )
    # The anchor stays where it is, whatever the estimated width.
    trailing = sum(line.trailing for line in lines) / len(lines)
    left = {"middle": first.x - (ink.width + trailing) / 2, "end": first.x - ink.width - trailing}.get(
        first.anchor, first.x
    )
    width = ink.right - first.x if first.anchor == "start" else ink.width
    box = Box(left, first.y - first_baseline(first.size, paragraphs[0].spacing), width, height)
    return TextBox(label, _upright_frame(box, here.matrix), paragraphs, ink=frame(ink, here.matrix).box)


def _spacing(group: list[Line], above: Line | None) -> tuple[float, float]:
    """A paragraph's line spacing, and the room before it."""
    size = group[0].size
    spacing = (group[-1].y - group[0].y) / (len(group) - 1) / size / SINGLE if len(group) > 1 else 1.0
    # LibreOffice knows only whole per cents and cuts off the rest.
    spacing = round(spacing, 2)
    if not above:
        return spacing, 0.0
    room = group[0].y - above.y - next_baseline(above.size, size, spacing)
    # Paragraphs can't move closer together, but the lines of one can.
    return (spacing, room) if room >= 0 else (max(0.3, spacing + room / (SINGLE * size)), 0.0)


def _column(line: Line, here: Context, label: Label, fills: Fills) -> TextBox:
    """Text from top to bottom, centred on its line."""
    above = (line.width + line.trailing) * ANCHORS[line.anchor]
    box = Box(line.x - SINGLE * line.size / 2, line.y - above, SINGLE * line.size, line.width)
    paragraph = Paragraph([_runs(line, box, here, fills)], line.anchor)
    return TextBox(label, _upright_frame(box, here.matrix), [paragraph], vertical=True, ink=frame(box, here.matrix).box)


def _upright_frame(box: Box, matrix: Matrix) -> Frame:
    """Office programs don't mirror letters."""
    placed = frame(box, matrix)
    return Frame(placed.box, placed.turn)


def _runs(line: Line, ink: Box, here: Context, fills: Fills) -> list[Run]:
    """The runs of a line. Room between two of them becomes spacing behind the last character of the first."""
    runs: list[Run] = []
    for i, piece in enumerate(line.pieces):
        run = _run(piece, line.raised[i], ink, here, fills)
        gap = line.gaps[i + 1] * here.matrix.scale if i + 1 < len(line.pieces) else 0.0
        if abs(gap) < 0.5:
            runs.append(run)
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
