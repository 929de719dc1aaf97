"""Fonts that the audience's computer may not have. Another one takes their place there, and lines break elsewhere."""
import re
from collections.abc import Iterator

from ..drawing.items import Run, TextBox, runs
from ..fonts import EAST_ASIAN
from ..issue import Issue
from .page import CheckedPage
from .wording import and_others

SAFE = frozenset(name.strip().lower() for name in """
    Aptos, Aptos Display, Arial, Arial Black, Arial Narrow, Arial Unicode MS, Baskerville, Bodoni MT, Book Antiqua,
    Bookman Old Style, Calibri, Calibri Light, Cambria, Cambria Math, Candara, Century, Century Gothic,
    Century Schoolbook, Comic Sans MS, Consolas, Constantia, Corbel, Courier, Courier New,
    Franklin Gothic Book, Franklin Gothic Medium, Garamond, Georgia, Gill Sans MT, Helvetica,
    Helvetica Neue, Impact, Lucida Console, Lucida Sans Unicode, Palatino, Palatino Linotype, Perpetua,
    Rockwell, Segoe UI, Segoe UI Light, Segoe UI Semibold, Segoe UI Emoji, Symbol, Tahoma, Times,
    Times New Roman, Trebuchet MS, Tw Cen MT, Verdana, Webdings, Wingdings, Carlito, Caladea,
    Liberation Sans, Liberation Serif, Liberation Mono, Microsoft YaHei, Microsoft YaHei UI,
    Microsoft YaHei Light, 微软雅黑, Microsoft JhengHei, 微軟正黑體, SimSun, NSimSun, 宋体, 新宋体, SimHei, 黑体, KaiTi,
    楷体, STKaiti, 华文楷体, FangSong, 仿宋, STFangsong, 华文仿宋, DengXian, 等线, PingFang SC, PingFang TC,
    PingFang HK, 苹方, 苹方-简, Heiti SC, Heiti TC, STHeiti, 华文黑体, STXihei, 华文细黑, Songti SC, Songti TC,
    STSong, 华文宋体, Hiragino Sans, Hiragino Sans GB, Hiragino Kaku Gothic Pro, Meiryo, MS Gothic,
    MS PGothic, MS Mincho, MS PMincho, Yu Gothic, Yu Mincho, Malgun Gothic, Apple SD Gothic Neo, Batang,
    Gulim, Dotum, PMingLiU, 新細明體, MingLiU, 細明體, DFKai-SB, 標楷體
""".split(","))
"""Fonts that come with Windows, macOS or their office programs, and free ones of the same widths."""
FREE = ("noto ", "source han ", "思源")
"""Chinese, Japanese and Korean characters of these fill the same squares as those of any other font."""

_latin = re.compile("[A-Za-z0-9]").search


def uses_safe_fonts(page: CheckedPage) -> Iterator[Issue]:
    texts = (item for item in page.drawing.leaves if isinstance(item, TextBox))
    used = dict.fromkeys(name for text in texts for run in runs(text) for name in needed_fonts(run))
    unsafe = [f'"{name}"' for name in used if not is_safe(name)]
    if unsafe:
        yield Issue(f"font {and_others(unsafe)} is not on the safe list; computers without it take another one", "font")


def is_safe(name: str) -> bool:
    return name.lower() in SAFE or name.lower().startswith(FREE)


def needed_fonts(run: Run) -> Iterator[str]:
    """Those in which a run's letters are set."""
    if EAST_ASIAN.search(run.text):
        yield run.east_asian
    if _latin(run.text):
        yield run.latin
