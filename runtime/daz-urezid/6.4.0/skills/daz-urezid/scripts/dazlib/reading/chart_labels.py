"""The numbers that a chart writes beside its values."""
from collections.abc import Iterator, Mapping

from lxml.etree import _Element as Element

from ..native.number_text import formatted
from .chart import Chart, Series
from .names import NAMES, truth, whole


def shown_values(chart: Chart) -> Iterator[str]:
    for series in chart.series:
        given = {place: value for place, value in enumerate(series.values) if value is not None}
        yield from _of_2016(series) if chart.is_of_2016 else value_labels(series.element, given)


def _of_2016(series: Series) -> Iterator[str]:
    if series.element.xpath("cx:dataLabels/cx:visibility[@value='1' or @value='true']", namespaces=NAMES):
        yield from (f"{value:.10g}" for value in series.values if value is not None)


def value_labels(series: Element, values: Mapping[int, float]) -> Iterator[str]:
    """From `c:ser`, which may have one look for all labels and another for some of them."""
    usual = series.find("c:dLbls", NAMES)
    usual = series.getparent().find("c:dLbls", NAMES) if usual is None else usual
    looks = dict.fromkeys(values, usual)
    for label in series.iterfind("c:dLbls/c:dLbl", NAMES):
        looks[whole(label.find("c:idx", NAMES).get("val"))] = label
    stored = series.xpath("string((c:val | c:yVal)//c:formatCode)", namespaces=NAMES)
    total = sum(abs(value) for value in values.values()) or 1.0
    for place, value in values.items():
        label = looks[place]
        if label is None or _says(label, "delete"):
            continue
        code = label.find("c:numFmt", NAMES)
        code = stored if code is None or truth(code.get("sourceLinked")) else code.get("formatCode", "")
        if _says(label, "showVal"):
            yield _written(value, code)
        if _says(label, "showPercent"):
            yield _written(value / total, code if "%" in code else "0%")


def _says(label: Element, what: str) -> bool:
    found = label.find(f"c:{what}", NAMES)
    return found is not None and truth(found.get("val"), True)


def _written(value: float, code: str) -> str:
    # A format of nothing but semicolons hides its numbers.
    return formatted(value, code or "General") if not code or code.strip("; ") else ""
