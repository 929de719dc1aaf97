"""Markdown from what documents hold. Texts go in as people read them, and nothing in them turns into marks."""
import re
from collections.abc import Iterable, Sequence
from urllib.parse import quote

DEEPEST_HEADING = 6
_at_line_start = re.compile(r"^(\s*)((?:#{1,6}|[-+*])(?=\s)|>|\||={3,}|-{3,}|```|~~~)", re.MULTILINE)
_item = re.compile(r"\s*(?:-|[0-9]+[.)]) ").match
_control = re.compile("[\x00-\x08\x0b-\x1f\x7f\u2028\u2029\ufeff]")


def plain(text: str) -> str:
    """A text whose lines can't be taken for headings, items, tables or pictures: "- 5 %" is a loss."""
    text = _control.sub(" ", text).replace("![", "!\\[")
    return _at_line_start.sub(r"\1\\\2", text)


def heading(level: int, text: str) -> str:
    return f"{'#' * max(1, min(level, DEEPEST_HEADING))} {' '.join(_control.sub(' ', text).split())}"


def table(rows: Iterable[Sequence[str]]) -> str:
    """The first row is the head, since Markdown knows no table without one."""
    lines = [[_cell(text) for text in row] for row in rows]
    width = max(map(len, lines), default=0)
    if not width:
        return ""
    full = [f"| {' | '.join([*cells, *[''] * (width - len(cells))])} |" for cells in lines]
    return "\n".join([full[0], f"|{' --- |' * width}", *full[1:]])


def picture(caption: str, address: str) -> str:
    words = " ".join(re.sub(r"[\[\]\\]", " ", _control.sub(" ", caption)).split())
    return f"![{words}]({quote(address)})"


def _cell(text: str) -> str:
    return " ".join(_control.sub(" ", text).split()).replace("![", "!\\[").replace("|", "\\|")


def document(blocks: Iterable[str]) -> str:
    """Blocks with a blank line between them. The items of a list stand close together."""
    parts, was_item = [], False
    for block in blocks:
        if block.strip():
            is_item = bool(_item(block))
            parts += ["\n" if was_item and is_item else "\n\n", block]
            was_item = is_item
    return "".join(parts[1:]) + "\n"
