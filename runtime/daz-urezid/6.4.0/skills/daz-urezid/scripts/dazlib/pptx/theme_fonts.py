"""The deck's fonts for headings and for all other text. What is set in them follows when people choose others."""
from collections import Counter
from collections.abc import Iterable
from typing import NamedTuple

from ..drawing.items import Item, Run, runs
from ..fonts import EAST_ASIAN
from .placeholder import is_title

DEFAULT = "Arial"


class Typeface(NamedTuple):
    latin: str
    east_asian: str

    @property
    def complex(self) -> str:
        """The font for scripts such as Arabic, which pages don't name."""
        return self.latin.replace("-lt", "-cs") if self.latin in ("+mj-lt", "+mn-lt") else self.latin


class ThemeFonts(NamedTuple):
    heading: Typeface
    body: Typeface

    def names(self, run: Run, is_title: bool = False) -> Typeface:
        """How a run calls its fonts: as those of the theme, if it has them."""
        own = [("+mn", self.body), ("+mj", self.heading)]
        own = own[::-1] if is_title else own
        latin = next((f"{kind}-lt" for kind, face in own if face.latin == run.latin), run.latin)
        if run.east_asian == run.latin != latin and not EAST_ASIAN.search(run.text):
            # The page names no font for letters that aren't there.
            return Typeface(latin, f"{latin[:3]}-ea")
        return Typeface(
            latin, next((f"{kind}-ea" for kind, face in own if face.east_asian == run.east_asian), run.east_asian)
        )


def fonts_of(items: Iterable[Item]) -> ThemeFonts:
    """The fonts in which most of the titles, and most of the other text, are set."""
    titles: list[Run] = []
    others: list[Run] = []
    for item in items:
        (titles if is_title(item) else others).extend(runs(item))
    return ThemeFonts(_typeface(titles or others), _typeface(others or titles))


def _typeface(texts: Iterable[Run]) -> Typeface:
    latin, east_asian, named = Counter(), Counter(), Counter()
    for run in texts:
        latin[run.latin] += len(run.text)
        named[run.east_asian] += len(run.text)
        if letters := len(EAST_ASIAN.findall(run.text)):
            east_asian[run.east_asian] += letters
    return Typeface(*(fonts.most_common(1)[0][0] if fonts else DEFAULT for fonts in (latin, east_asian or named)))
