"""Where and how the parts of a slide stood. Whoever draws it anew can't see it, and has to know what belongs together."""
from collections.abc import Iterable, Iterator, Sequence
from typing import Any

from ..reading.chart import Chart
from ..reading.names import NAMES
from ..reading.slide_object import SlideObject
from ..reading.text import DEEPEST_LEVEL, Paragraph, TextBody
from .wording import plain


def part(name: str, thing: SlideObject) -> dict[str, Any]:
    x, y, width, height = map(round, thing.frame.bounds)
    look = _chart(thing.chart) if thing.chart else _diagram(thing.diagram)
    return {"id": name, "x": x, "y": y, "width": width, "height": height, **({"look": look} if look else {})}


def list_marks(paragraphs: Iterable[Paragraph]) -> Iterator[str]:
    """What an office program writes before each paragraph, further in for lists within lists."""
    numbers: dict[int, int] = {}
    for each in paragraphs:
        numbers = {level: number for level, number in numbers.items() if level < each.level + bool(each.numbering)}
        if each.numbering:
            numbers[each.level] = numbers.get(each.level, each.start - 1) + 1
        mark = f"{numbers[each.level]}. " if each.numbering else "• " if each.bullet else ""
        yield "  " * each.level + mark if mark else ""


def _chart(chart: Chart) -> str:
    """As the format calls it, with the way of writing its numbers: "barChart, col, stacked, 0%"."""
    told = "c:barDir/@val | c:grouping/@val | c:ser/c:val//c:formatCode/text()[. != 'General']"
    plots = dict.fromkeys(series.element.getparent() for series in chart.series)
    words = [word for plot in plots for word in plot.xpath(told, namespaces=NAMES)]
    return ", ".join(dict.fromkeys([*chart.kinds, *words]))


def _diagram(bodies: Sequence[TextBody]) -> str:
    """As the format calls it, such as "orgChart1", and its texts, each below the one that it hangs on."""
    if not bodies:
        return ""
    data = bodies[0].element.getroottree().getroot()
    lines = data.xpath("//dgm:cxn[not(@type) or @type = 'parOf']", namespaces=NAMES)
    above = {line.get("destId"): line.get("srcId") for line in lines}
    kind = data.xpath("string(//dgm:prSet/@loTypeId)", namespaces=NAMES).rsplit("/", 1)[-1]
    return "\n".join([kind, *(f"{'  ' * _depth(body, above)}{plain(body.text)}" for body in bodies)])


def _depth(body: TextBody, above: dict[str, str]) -> int:
    key, depth = body.element.getparent().get("modelId"), 0
    while key in above and depth < DEEPEST_LEVEL:
        key, depth = above[key], depth + 1
    return depth
