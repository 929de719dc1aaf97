"""The deck's theme colours, taken from its pages, so that a change of theme recolours the slides."""
from collections import Counter
from collections.abc import Iterable
from itertools import filterfalse
from typing import NamedTuple

from ..drawing.items import Item, Native, Picture, Shape, TextBox, runs
from ..drawing.paint import main_color
from ..svg.color import Color
from .placeholder import is_title
from .xml import per_100000

ACCENTS = ("2563EB", "F97316", "10B981", "8B5CF6", "EF4444", "14B8A6")
VIVID = 52
"""How far the channels of a colour lie apart that people would call one."""
SLOTS = ("dk1", "lt1", "dk2", "lt2", "accent1", "accent2", "accent3", "accent4", "accent5", "accent6")


class Palette(NamedTuple):
    colors: dict[str, str]
    """From the names of the theme's slots to colours."""
    dark: bool
    """Whether slides are light text on a dark ground."""
    references: dict[str, str]
    """From colours to the names by which slides refer to them."""

    @property
    def ground(self) -> Color:
        """Of slides that say nothing else."""
        return Color(self.colors["dk1" if self.dark else "lt1"])

    def xml(self, color: Color) -> str:
        name = self.references.get(color.rgb)
        tag, value = ("schemeClr", name) if name else ("srgbClr", color.rgb)
        if color.alpha >= 0.999:
            return f'<a:{tag} val="{value}"/>'
        return f'<a:{tag} val="{value}"><a:alpha val="{per_100000(color.alpha)}"/></a:{tag}>'


def palette_of(grounds: Iterable[Color], items: Iterable[Item]) -> Palette:
    """The most used colours of a deck, given the grounds of its slides and all that stands on them."""
    areas, texts, letters, headings = Counter(), Counter(), Counter(), Counter()
    for item in items:
        if isinstance(item, TextBox):
            for run in runs(item):
                if color := main_color(run.paint):
                    texts[color.rgb] += 1
                    letters[color.rgb] += len(run.text)
                    headings[color.rgb] += is_title(item)
        elif isinstance(item, (Shape, Picture)):
            fill = main_color(item.fill) if isinstance(item, Shape) else None
            if color := fill or main_color(item.stroke and item.stroke.paint):
                areas[color.rgb] += 1
        elif isinstance(item, Native):
            areas.update(item.content.colors)
    ground = Counter(color.rgb for color in grounds).most_common(1)
    ground = ground[0][0] if ground else "FFFFFF"
    dark = Color(ground).luminance < 0.18
    used = [rgb for rgb, _ in (texts + areas).most_common()]
    words = [rgb for rgb, _ in letters.most_common()]

    def first(candidates: Iterable[str], fits, default: str, taken: Iterable[str] = ()) -> str:
        return next((rgb for rgb in candidates if rgb not in taken and fits(Color(rgb).luminance)), default)

    dk1 = ground if dark else first(words, lambda luminance: luminance < 0.18, "000000")
    lt1 = first(words, lambda luminance: luminance > 0.5, "FFFFFF") if dark else ground
    plain = [rgb for rgb in used if not _is_vivid(rgb)]
    # The second colour of text is that of titles, if they have one of their own.
    titles = [rgb for rgb, count in headings.most_common() if count]
    dark_ones = plain if dark else [*titles, *filterfalse(_is_vivid, words), *plain]
    dk2 = first(dark_ones, lambda luminance: luminance < 0.3, "1F2937", (dk1,))
    lt2 = first([*titles, *plain] if dark else plain, lambda luminance: luminance > 0.6, "F3F4F6", (lt1,))
    base = dk1, lt1, dk2, lt2
    vivid = [rgb for rgb in used if rgb not in base and _is_vivid(rgb)]
    accents = list(dict.fromkeys([*vivid[:6], *ACCENTS]))[:6]
    colors = dict(zip(SLOTS, (*base, *accents)))
    names = ("bg1", "tx1", "bg2", "tx2") if dark else ("tx1", "bg1", "tx2", "bg2")
    references = dict(reversed([*zip(base, names), *((colors[slot], slot) for slot in SLOTS[4:])]))
    return Palette(colors, dark, references)


def _is_vivid(rgb: str) -> bool:
    """Whether a colour is more than a tinted grey. Dark slate and pale blue are none, however saturated they are."""
    color = Color(rgb)
    return max(color.channels) - min(color.channels) >= VIVID and color.luminance <= 0.8
