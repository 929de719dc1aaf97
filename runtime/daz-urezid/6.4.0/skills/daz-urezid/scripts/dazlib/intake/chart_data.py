"""The numbers of a chart by their names, whatever its kind: what was a radar can become columns."""
from collections import Counter, defaultdict
from collections.abc import Sequence
from typing import Any

from ..native.payload import MOST_POINTS, is_number
from ..reading.chart import Chart, Series
from ..reading.chart_labels import shown_values
from ..reading.names import NAMES
from .wording import compared, plain

SINGLE = {"pieChart", "pie3DChart", "ofPieChart"}
POINTS = {"scatterChart", "bubbleChart"}

Rows = list[list[float | None]]


def chart_data(chart: Chart) -> dict[str, Any] | None:
    """Nothing for a chart that shows no values, or more than a page can hold."""
    series = _seen_series(chart)
    names, rows = chart.categories, [each.values for each in series]
    if POINTS.intersection(chart.kinds):
        names, rows = _at_common_places(series)
    count = max(map(len, [names, *rows]))
    values = [value for row in rows for value in row if value is not None]
    if not 0 < count * len(series) <= MOST_POINTS or not all(map(is_number, values)):
        return None
    return {
        "categories": [*map(plain, names), *[""] * (count - len(names))],
        "series": [
            {"name": plain(each.name), "values": [*row, *[None] * (count - len(row))]} for each, row in zip(series, rows)
        ],
    }


def chart_words(chart: Chart) -> list[str]:
    """What is written on a chart whose data no page can hold."""
    names = [series.name for series in _seen_series(chart)]
    return [words for text in [*names, *shown_values(chart)] if (words := compared(plain(text)))]


def _seen_series(chart: Chart) -> list[Series]:
    """Those with values. A pie shows only the first, and areas with lines or labels are there twice."""
    found: dict[object, Series] = {}
    for series in chart.series:
        if any(value is not None for value in series.values):
            found.setdefault((_cells(series) or series.element, series.name, *series.values), series)
    seen = list(found.values())
    return seen[:1] if chart.kinds and chart.kinds[0] in SINGLE else seen


def _cells(series: Series) -> tuple[str, ...]:
    """Those in which its values and their names stand."""
    return tuple(series.element.xpath("(c:cat | c:val | c:xVal | c:yVal)//c:f/text()", namespaces=NAMES))


def _at_common_places(series: Sequence[Series]) -> tuple[list[str], Rows]:
    """Points stand where their own series says. Together they have the places of all, with gaps where one has no point."""
    names: list[str] = []
    seats: defaultdict[str, list[int]] = defaultdict(list)
    rows: list[dict[int, float | None]] = []
    for each in series:
        row, taken = {}, Counter()
        for name, value in zip(each.categories, each.values):
            if taken[name] == len(seats[name]):
                seats[name].append(len(names))
                names.append(name)
            row[seats[name][taken[name]]] = value
            taken[name] += 1
        rows.append(row)
    return names, [[row.get(seat) for seat in range(len(names))] for row in rows]
