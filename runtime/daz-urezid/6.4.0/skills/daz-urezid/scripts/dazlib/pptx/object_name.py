"""What the selection pane calls the things on a slide: names in words, and no name twice."""
import re
from collections import Counter

from ..drawing.items import Item, Native, Picture
from ..native.table import Table

LONGEST = 40
"""Names are read in a narrow column."""
GENERIC = frozenset(
    """box chart circle el elem element ellipse freeform g graphic grp group id image item layer line node obj object
    oval path picture poly polygon polyline rect rectangle shape svg table text textbox tspan""".split()
)
"""Words that say no more than what kind of thing it is."""
SHORT_FORMS = {
    "bg": "background",
    "btn": "button",
    "col": "column",
    "cta": "call to action",
    "desc": "description",
    "hdr": "header",
    "img": "picture",
    "lbl": "label",
    "num": "number",
    "pct": "percentage",
    "pic": "picture",
    "txt": "text",
    "val": "value",
}
ABBREVIATIONS = frozenset("ai api ceo cfo cio coo cto eu faq hr kpi ok roi uk us usa usp".split())
CHINESE = {
    "Title": "标题",
    "Subtitle": "副标题",
    "Content Placeholder": "内容占位符",
    "Text Placeholder": "文本占位符",
    "Picture Placeholder": "图片占位符",
    "Media Placeholder": "媒体占位符",
    "Chart Placeholder": "图表占位符",
    "Table Placeholder": "表格占位符",
    "SmartArt Placeholder": "SmartArt 占位符",
    "Date Placeholder": "日期占位符",
    "Footer Placeholder": "页脚占位符",
    "Slide Number Placeholder": "灯片编号占位符",
    "Picture": "图片",
    "TextBox": "文本框",
    "Group": "组合",
    "Chart": "图表",
    "Table": "表格",
    "Rectangle": "矩形",
    "Rectangle: Rounded Corners": "矩形: 圆角",
    "Rectangle: Top Corners Rounded": "矩形: 圆顶角",
    "Oval": "椭圆",
    "Straight Connector": "直接连接符",
    "Straight Arrow Connector": "直接箭头连接符",
    "Freeform: Shape": "任意多边形: 形状",
}
"""As Chinese editions of office programs call them."""

_word = re.compile(r"[^\W\d_]+|[0-9]+").findall
_camel = re.compile(r"(?<=[a-z])(?=[A-Z])")
_code = re.compile(r"[0-9][^\W\d_]|[0-9]{5}").search
_vowel = re.compile(r"[aeiouy]|[^\x00-\x7f]").search


class ObjectNames:
    """The names on one slide.

    They come from the ids of the page, since these stay when other things are added. Ids are Latin, so on Chinese
    slides they would be foreign words, and things are numbered there as office programs do it.
    """

    def __init__(self, in_chinese: bool = False) -> None:
        self._in_chinese = in_chinese
        self._used: set[str] = set()
        self._counts: Counter[str] = Counter()

    def name(self, item: Item, kind: str, is_holder: bool) -> str:
        """A name of its own for a thing of a kind, which may fill a placeholder."""
        word = CHINESE.get(kind, kind) if self._in_chinese else kind
        if is_holder:
            return self._once(word)
        own = "" if self._in_chinese else words(item.label.name)
        if not isinstance(item, Native | Picture):
            return self._once(own) if own else self._numbered(word)
        if subject := _subject(item) or own:
            colon = "：" if self._in_chinese else ": "
            return self._once(subject if kind.lower() in subject.lower() else f"{word}{colon}{subject}")
        return self._numbered(word)

    def _once(self, name: str) -> str:
        if name in self._used:
            return self._numbered(name)
        self._used.add(name)
        self._counts[name] += 1
        return name

    def _numbered(self, word: str) -> str:
        while True:
            self._counts[word] += 1
            name = f"{word} {self._counts[word]}"
            if name not in self._used:
                self._used.add(name)
                return name


def _subject(item: Native | Picture) -> str:
    """What a chart or picture shows, if somebody has said it in a few words."""
    if isinstance(item, Picture):
        told = item.label.description
        return told if len(told) <= LONGEST else ""
    if isinstance(item.content, Table):
        return ""
    data = item.content.data
    told = " ".join((data.title or (data.series[0].name if len(data.series) == 1 else "")).split())
    return told if len(told) <= LONGEST else f"{told[: LONGEST - 1].rstrip()}…"


def words(identifier: str) -> str:
    """An id such as "plan-a" or "kpiRevenue" as people write it; empty for one that says nothing to them."""
    if len(identifier) > LONGEST or _code(identifier):
        return ""
    parts = [SHORT_FORMS.get(part, part) for part in map(str.lower, _word(_camel.sub("-", identifier)))]
    if not parts or all(part in GENERIC or part.isdigit() for part in parts) or not _are_words(parts):
        return ""
    spelt = [part.upper() if part in ABBREVIATIONS or len(part) == 1 else part for part in parts]
    return " ".join([spelt[0][0].upper() + spelt[0][1:], *spelt[1:]])


def _are_words(parts: list[str]) -> bool:
    """Whether a name could be spoken: "c" and "xkq" are codes, and so is what begins with a number."""
    return (
        len(parts[0]) > 1
        and not parts[0].isdigit()
        and all(len(part) == 1 or part.isdigit() or part in ABBREVIATIONS or _vowel(part) for part in parts)
    )
