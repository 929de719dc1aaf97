"""The data of a chart as a table, for decks and documents alike."""
from collections.abc import Iterator

from ..reading.chart import Chart
from .markdown import plain, table

MOST_ROWS = 200


def chart_table(chart: Chart) -> Iterator[str]:
    if chart.title:
        yield plain(chart.title)
    yield from map(plain, chart.remarks)
    names = chart.categories
    count = min(MOST_ROWS, max((len(series.values) for series in chart.series), default=0))
    if not count:
        return
    columns = [names, *([*map(_shown, series.values)] for series in chart.series)]
    rows = [[column[at] if at < len(column) else "" for column in columns] for at in range(count)]
    yield table([["", *(series.name for series in chart.series)], *rows])


def _shown(value: float | None) -> str:
    return "" if value is None else f"{value:.12g}"
