"""What the slides of a written deck say, read anew as an office program would."""
import io
import posixpath
import zipfile
from collections.abc import Iterator
from functools import cached_property
from typing import NamedTuple

from lxml import etree

from .native.number_text import formatted
from .pptx.chart_xml import URI as CHART
from .pptx.xml import DRAWING

NAMES = {"a": DRAWING, "c": CHART}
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
    with zipfile.ZipFile(io.BytesIO(deck)) as archive:
        count = sum(name.startswith("ppt/slides/slide") for name in archive.namelist())
        for number in range(1, count + 1):
            slide = etree.fromstring(archive.read(f"ppt/slides/slide{number}.xml"))
            relations = etree.fromstring(archive.read(f"ppt/slides/_rels/slide{number}.xml.rels"))
            parts = (entry.get("Target") for entry in relations if entry.get("Type").endswith("/chart"))
            yield WrittenSlide(
                ["".join(paragraph.itertext(f"{{{DRAWING}}}t")) for paragraph in slide.iter(f"{{{DRAWING}}}p")],
                [
                    "".join(text.xpath("a:r/a:t/text()", namespaces=NAMES))
                    for text in slide.xpath(NUMBERED, namespaces=NAMES)
                ],
                [
                    WrittenChart(etree.fromstring(archive.read(posixpath.normpath(posixpath.join("ppt/slides", part)))))
                    for part in parts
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
            yield from _value_labels(series, values)
        for axis in self._find("//c:valAx[c:delete/@val='0'][c:tickLblPos/@val!='none']"):
            yield from self._axis_labels(axis)

    def _axis_labels(self, axis: etree._Element) -> Iterator[str]:
        step = _number(axis, "c:majorUnit", 0.0)
        lowest = min((value for _, values in self.series for value in values.values()), default=0.0)
        start = _number(axis, "c:scaling/c:min", min(0.0, lowest // step * step if step else 0.0))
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


def _value_labels(series: etree._Element, values: dict[int, float]) -> Iterator[str]:
    looks = dict.fromkeys(values, series.find("c:dLbls", NAMES))
    for label in series.iterfind("c:dLbls/c:dLbl", NAMES):
        looks[int(label.find("c:idx", NAMES).get("val"))] = label
    whole = sum(value for value in values.values() if value > 0) or 1.0
    for i, value in values.items():
        code = looks[i].find("c:numFmt", NAMES) if looks[i] is not None else None
        if code is not None:
            is_share = looks[i].find("c:showPercent", NAMES).get("val") == "1"
            yield formatted(value / whole if is_share else value, code.get("formatCode"))
