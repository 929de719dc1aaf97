"""What the slides say that the pack itself has written, with how its charts label them."""
import io
from collections.abc import Iterator
from functools import cached_property
from typing import NamedTuple

from lxml import etree

from ..native.number_text import formatted
from ..pptx.xml import DRAWING
from .chart_labels import value_labels
from .names import CHART, NAMES
from .package import Package

NUMBERED = "//a:p[a:fld/@type='slidenum']"
MOST_STEPS = 200
"""Labels of an axis that are reckoned with."""
ENDLESS = float("inf")


class WrittenSlide(NamedTuple):
    texts: list[str]
    """One for each paragraph."""
    numbered: list[str]
    """What stands around the number of the slide, which office programs count."""
    charts: list["WrittenChart"]


def written_slides(deck: bytes) -> Iterator[WrittenSlide]:
    package = Package(io.BytesIO(deck))
    count = sum(name.startswith("ppt/slides/slide") for name in package.names)
    for number in range(1, count + 1):
        part = f"ppt/slides/slide{number}.xml"
        slide = package.xml(part)
        yield WrittenSlide(
            ["".join(paragraph.itertext(f"{{{DRAWING}}}t")) for paragraph in slide.iter(f"{{{DRAWING}}}p")],
            [
                "".join(text.xpath("a:r/a:t/text()", namespaces=NAMES))
                for text in slide.xpath(NUMBERED, namespaces=NAMES)
            ],
            [
                WrittenChart(package.xml(relation.target))
                for relation in package.relations(part).values()
                if relation.kind == "chart"
            ],
        )


class WrittenChart:
    def __init__(self, part: etree._Element) -> None:
        self._part = part
        # A line with a ground below it is there twice, both times with the same cells.
        cells: dict[str, etree._Element] = {}
        places: dict[str, int] = {}
        for series in self._find("//c:ser"):
            cell = "".join(series.xpath("(c:val | c:yVal)//c:f/text()", namespaces=NAMES))
            cells[cell] = series
            place = int(series.find("c:order", NAMES).get("val"))
            places[cell] = min(place, places.get(cell, place))
        self._series = [cells[cell] for cell in sorted(cells, key=places.get)]

    def _find(self, path: str) -> list:
        return self._part.xpath(path, namespaces=NAMES)

    @cached_property
    def series(self) -> list[tuple[str, dict[int, float]]]:
        """The name and the values of each series."""
        return [
            (
                "".join(_points(series, "c:tx").values()),
                {i: float(value) for i, value in _points(series, "c:val | c:yVal").items()},
            )
            for series in self._series
        ]

    @cached_property
    def categories(self) -> dict[int, str]:
        return _points(self._series[0], "c:cat | c:xVal") if self._series else {}

    @property
    def grouping(self) -> str:
        return "".join(self._find("//c:grouping/@val"))

    @property
    def ends(self) -> list[tuple[float, float]]:
        """Where each axis of values begins and ends for certain."""
        return [
            (_number(scale, "c:min", -ENDLESS), _number(scale, "c:max", ENDLESS))
            for scale in self._find("//c:valAx/c:scaling")
        ]

    @property
    def texts(self) -> Iterator[str]:
        """What the chart writes on the slide."""
        has_legend = bool(self._find("//c:legend"))
        if has_legend or self._find("//c:catAx[c:delete/@val='0'][c:tickLblPos/@val!='none']"):
            yield from self.categories.values()
        if has_legend:
            yield from (name for name, _ in self.series)
        for series, (_, values) in zip(self._series, self.series):
            yield from value_labels(series, values)
        for axis in self._find("//c:valAx[c:delete/@val='0'][c:tickLblPos/@val!='none']"):
            yield from self._axis_labels(axis)

    def _axis_labels(self, axis: etree._Element) -> Iterator[str]:
        step = _number(axis, "c:majorUnit", 0.0)
        # An axis may begin anywhere below zero when the office program chooses.
        start = _number(axis, "c:scaling/c:min", -MOST_STEPS / 2 * step)
        code = axis.find("c:numFmt", NAMES).get("formatCode")
        for i in range(MOST_STEPS if step else 0):
            yield formatted(float(f"{start + i * step:.12g}"), code)


def _points(series: etree._Element, path: str) -> dict[int, str]:
    """The texts or numbers that a part of a series holds, by their place."""
    return {
        int(point.get("idx")): point.findtext("c:v", "", NAMES)
        for part in series.xpath(path, namespaces=NAMES)
        for point in part.iter(f"{{{CHART}}}pt")
    }


def _number(element: etree._Element, path: str, default: float) -> float:
    found = element.find(path, NAMES)
    return default if found is None else float(found.get("val"))
