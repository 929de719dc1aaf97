"""Marks that people type before the items of a list, such as "•", "-", "1." or "（1）".

On a slide they are real bullets and numbers and no longer part of the text. Whoever compares the texts of pages and
decks leaves typed ones out too, by `without_mark`.
"""
import re
from collections import defaultdict
from collections.abc import Iterator, Sequence
from typing import NamedTuple

PLAIN = "•▪‣◦⁃"
"""These begin an item wherever they stand; all other marks need a second one beside them."""
OTHERS = "●○■□◆◇❖▶▸▹►➤➢➔➜✓✔✗✘★☆✦→»›·∙・"
CHECKS = "✓✔✗✘"
"""These belong to one list in any mixture."""
DASHES = "-–—−+*"
CIRCLED = "①②③④⑤⑥⑦⑧⑨⑩"

_bullet = re.compile(rf"\s*(?:([{PLAIN}{OTHERS}])\s*|([{re.escape(DASHES)}])\s+)(?=\S)").match
_number = re.compile(r"\s*(?:([0-9]{1,2})([.．、)）])(?![0-9])|[(（]([0-9]{1,2})[)）])\s*(?=\S)").match
_letter = re.compile(r"\s*([A-Za-z])([.)])\s+(?=\S)").match
_circled = re.compile(rf"\s*([{CIRCLED}])\s*(?=\S)").match
_quantity = re.compile(r"[0-9][0-9.,\s]*\S{0,3}").fullmatch
SCHEMES = {".": "arabicPeriod", "．": "arabicDbPeriod", "、": "arabicPeriod", ")": "arabicParenR", "）": "arabicParenR"}


class ListMark(NamedTuple):
    text: str
    """As it is typed, without the blanks around it."""
    length: int
    """How many characters stand before the text of the item."""
    scheme: str = ""
    """How office programs call this way of numbering; empty for bullets."""
    number: int = 0


def typed_mark(text: str) -> ListMark | None:
    """What may be a mark at the beginning of a line."""
    if found := _bullet(text):
        return ListMark(found[1] or found[2], found.end())
    if found := _number(text):
        scheme = SCHEMES[found[2]] if found[2] else "arabicParenBoth"
        return ListMark(found[0].strip(), found.end(), scheme, int(found[1] or found[3]))
    if found := _circled(text):
        return ListMark(found[1], found.end(), "circleNumDbPlain", CIRCLED.index(found[1]) + 1)
    if found := _letter(text):
        case = "Uc" if found[1].isupper() else "Lc"
        scheme = f"alpha{case}{'Period' if found[2] == '.' else 'ParenR'}"
        return ListMark(found[1] + found[2], found.end(), scheme, ord(found[1].lower()) - ord("a") + 1)
    return None


def list_marks(lines: Sequence[str]) -> dict[int, ListMark]:
    """The lines of a text that begin an item, with their marks.

    A lone "1." belongs to a heading and a lone "-" to a remark, so only company makes a list of them. Lines such as
    "- 3 %" are numbers in any company.
    """
    alike: dict[str, list[tuple[int, ListMark]]] = defaultdict(list)
    for at, line in enumerate(lines):
        if mark := typed_mark(line):
            alike[mark.scheme or (CHECKS if mark.text in CHECKS else mark.text)].append((at, mark))
    return dict(
        sorted(
            item
            for kind, marked in alike.items()
            for item in (_counted(marked) if marked[0][1].scheme else marked if _is_list(kind, marked, lines) else ())
        )
    )


def _counted(marked: list[tuple[int, ListMark]]) -> Iterator[tuple[int, ListMark]]:
    """The numbers that the one before or behind them continues."""
    numbers = [mark.number for _, mark in marked]
    for item, before, number, after in zip(marked, [None, *numbers], numbers, [*numbers[1:], None]):
        if before == number - 1 or after == number + 1:
            yield item


def _is_list(bullet: str, marked: list[tuple[int, ListMark]], lines: Sequence[str]) -> bool:
    if bullet in PLAIN:
        return True
    if len(marked) < 2 or bullet not in DASHES:
        return len(marked) > 1
    texts = [lines[at][mark.length :] for at, mark in marked]
    return not any(map(_is_quantity, texts)) and not all(text[0].isdigit() for text in texts)


def is_mark(text: str) -> bool:
    """Whether a text is nothing but the mark of another one."""
    mark = typed_mark(f"{text} x")
    return bool(mark) and mark.text == text.strip()


def without_mark(text: str) -> str:
    """A text as it is compared: the same whether its mark is typed or real. A minus before a quantity is no mark."""
    mark = typed_mark(text)
    rest = text[mark.length :] if mark else text
    return text if mark and mark.text in DASHES and _is_quantity(rest) else rest


def _is_quantity(text: str) -> bool:
    return bool(_quantity(text.strip()))
