"""What charts and tables tell people who can't see them, made from their data."""
from collections.abc import Sequence
from typing import NamedTuple

from ..fonts import EAST_ASIAN
from .payload import ChartData, Series, TableData

MOST_VALUES = 12
"""A longer series is told by its ends, its lowest and its highest value."""
MOST_SERIES = 6
LONGEST = 600


class Language(NamedTuple):
    kinds: dict[str, str]
    between: str
    """Parts of a sentence."""
    colon: str
    end: str
    range: str
    table: str


ENGLISH = Language(
    {
        "bar": "Bar chart",
        "column": "Column chart",
        "line": "Line chart",
        "area": "Area chart",
        "pie": "Pie chart",
        "doughnut": "Doughnut chart",
        "scatter": "Scatter chart",
    },
    ", ",
    ": ",
    ". ",
    "{count} values from {first} to {last}, lowest {low}, highest {high}",
    "Table with {rows} rows and {columns} columns",
)
CHINESE = Language(
    {
        "bar": "条形图",
        "column": "柱形图",
        "line": "折线图",
        "area": "面积图",
        "pie": "饼图",
        "doughnut": "圆环图",
        "scatter": "散点图",
    },
    "，",
    "：",
    "。",
    "共 {count} 个数值，从 {first} 到 {last}，最低 {low}，最高 {high}",
    "{rows} 行 {columns} 列的表格",
)


def described(data: ChartData | TableData) -> str:
    """An alternative text in the language of the data."""
    if isinstance(data, TableData):
        heads = [cell.text for cell in data.cells if cell.row == 0 and cell.text.strip()]
        language = _language(heads)
        size = language.table.format(rows=data.rows, columns=data.columns)
        return _joined(
            [size + (language.colon + language.between.join(heads) if data.header and heads else "")], language
        )
    language = _language([data.title, *map(str, data.categories), *(series.name for series in data.series)])
    told = [_series(data, series, language) for series in data.series[:MOST_SERIES]]
    return _joined([data.title, language.kinds[data.kind], *told], language)


def _language(texts: Sequence[str]) -> Language:
    return CHINESE if any(map(EAST_ASIAN.search, texts)) else ENGLISH


def _series(data: ChartData, series: Series, language: Language) -> str:
    values = [
        (value, f"{category} {value:.10g}{data.unit}")
        for category, value in zip(data.categories, series.values)
        if value is not None
    ]
    if len(values) <= MOST_VALUES:
        told = language.between.join(text for _, text in values)
    else:
        told = language.range.format(
            count=len(values), first=values[0][1], last=values[-1][1], low=min(values)[1], high=max(values)[1]
        )
    return f"{series.name}{language.colon}{told}" if series.name else told


def _joined(sentences: Sequence[str], language: Language) -> str:
    text = " ".join(language.end.join(filter(None, sentences)).split())
    return text if len(text) <= LONGEST else f"{text[:LONGEST]}…"
