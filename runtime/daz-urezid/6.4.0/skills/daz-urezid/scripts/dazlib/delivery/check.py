"""The findings as the application shows them to people, in its language."""
from collections import defaultdict
from collections.abc import Iterator, Sequence
from pathlib import Path
from typing import Any

from ..reading.deck import DamagedDeck, read_deck
from .findings import Finding, package_faults, slide_faults, slide_remarks

SOURCE = Path("sources", "source.pptx")
"""Beside the folder of a filled deck lies the one that it was made from."""
FAULTS = {
    "package_unreadable": "文件无法打开：{subjects}",
    "part_malformed": "文件中有损坏的部分：{subjects}",
    "relationship_dangling": "文件引用了不存在的内容：{subjects}",
    "slide_without_layout": "{slides}没有版式",
    "shape_id_repeated": "{slides}有编号重复的对象，PowerPoint 可能会提示修复",
}
REMARKS = {
    "slide_hidden": "{slides}是隐藏页，放映时不会显示",
    "comments_inside": "{slides}还有批注，发送前请确认",
    "text_off_slide": "{slides}有文字位于页面之外：{subjects}",
    "font_uncommon": "其他电脑上可能没有这些字体：{subjects}",
    "picture_large": "{slides}有超过 10 MB 的图片，文件会很大",
    "file_outside": "{slides}链接了外部文件，发送时请一并附上：{subjects}",
}
KNOWN = "（原文件中已有此问题）"
MOST_NAMED, LONGEST_NAME = 10, 100


def check_delivery(file: Path) -> dict[str, Any]:
    """Faults that the user's own deck already has are no reason to hold back the new one."""
    found, count = _findings(file)
    source = file.absolute().parent.parent / SOURCE
    known = {(finding.code, finding.subject) for finding in _findings(source)[0]} if source.is_file() else set()
    faults = [finding for finding in found if finding.code in FAULTS]
    old = [finding for finding in faults if (finding.code, finding.subject) in known]
    remarks = [finding for finding in found if finding.code in REMARKS]
    return {
        "errors": list(_told([finding for finding in faults if finding not in old], FAULTS)),
        "advisories": [*_told(old, {code: text + KNOWN for code, text in FAULTS.items()}), *_told(remarks, REMARKS)],
        "slides": {"count": count},
    }


def _findings(file: Path) -> tuple[list[Finding], int]:
    """With the number of slides."""
    try:
        deck = read_deck(file)
        found, count = list(package_faults(deck.package)), len(deck.slide_parts)
    except DamagedDeck as damage:
        return [Finding("package_unreadable", str(damage))], 0
    for number in range(1, count + 1):
        try:
            slide = deck.slide(number)
            found += [*slide_faults(slide), *slide_remarks(deck, slide)]
        except DamagedDeck:
            found.append(Finding("part_malformed", deck.slide_parts[number - 1], number))
    return found, count


def _told(findings: Sequence[Finding], messages: dict[str, str]) -> Iterator[dict[str, str]]:
    """One message for each kind, with all slides that it concerns."""
    kinds: dict[str, list[Finding]] = defaultdict(list)
    for finding in findings:
        kinds[finding.code].append(finding)
    for code, alike in kinds.items():
        slides = "、".join(map(str, dict.fromkeys(finding.slide for finding in alike if finding.slide)))
        subjects = list(dict.fromkeys(finding.subject[-LONGEST_NAME:] for finding in alike))
        more = f" 等 {len(subjects)} 项" if len(subjects) > MOST_NAMED else ""
        named = "、".join(subjects[:MOST_NAMED]) + more
        yield {"code": code, "message": messages[code].format(slides=f"第 {slides} 页", subjects=named)}
