"""Native charts."""
from collections.abc import Sequence

from ..drawing.geometry import Box, Frame
from ..drawing.items import Run
from ..drawing.paint import Paint, Stroke
from ..native.chart import Axis, Chart, Marks
from .fill_xml import Embed, paint_xml, stroke_xml
from .palette import Palette
from .text_xml import TextWriter
from .workbook import cells, name_cell
from .xml import DRAWING, HEADER, RELATIONS, escaped

URI = "http://schemas.openxmlformats.org/drawingml/2006/chart"
UNIT = Frame(Box(0, 0, 1, 1))
"""The paints of a chart see their own shape."""
CATEGORIES, VALUES = 111, 112
"""Ids of the axes."""


class ChartWriter:
    def __init__(self, chart: Chart, frame: Frame, palette: Palette, text: TextWriter, embed: Embed) -> None:
        self._chart, self._frame, self._palette, self._text, self._embed = chart, frame, palette, text, embed

    def xml(self, workbook_id: str) -> str:
        data = self._chart.data
        draw = {
            "pie": self._pie,
            "doughnut": self._doughnut,
            "line": self._line,
            "area": self._area,
            "scatter": self._scatter,
        }
        plot = draw.get(data.kind, self._bar)()
        legend = ""
        if self._chart.legend:
            legend = f'<c:legend><c:legendPos val="b"/><c:overlay val="0"/>{self._font(self._chart.legend)}</c:legend>'
        title = '<c:autoTitleDeleted val="1"/>'
        if data.title and not self._chart.plot:
            title = (
                f'<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/><a:p><a:r><a:rPr lang="en-US" sz="1400" b="1"/>'
                f'<a:t>{escaped(data.title)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>'
                '<c:autoTitleDeleted val="0"/>'
            )
        return (
            f'{HEADER}<c:chartSpace xmlns:c="{URI}" xmlns:a="{DRAWING}" xmlns:r="{RELATIONS}">'
            '<c:roundedCorners val="0"/><c:chart>'
            f"{title}<c:plotArea>{self._layout()}{plot}<c:spPr><a:noFill/><a:ln><a:noFill/></a:ln></c:spPr>"
            f"</c:plotArea>{legend}"
            '<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/></c:chart><c:spPr><a:noFill/><a:ln><a:noFill/></a:ln>'
            "</c:spPr>"
            f'<c:externalData r:id="{workbook_id}"><c:autoUpdate val="0"/></c:externalData></c:chartSpace>'
        )

    def _layout(self) -> str:
        """The place of the plot within the chart, as shares of it."""
        plot, whole = self._chart.plot, self._frame.box
        if not plot:
            return "<c:layout/>"
        shares = (
            ("x", (plot.x - whole.x) / whole.width),
            ("y", (plot.y - whole.y) / whole.height),
            ("w", plot.width / whole.width),
            ("h", plot.height / whole.height),
        )
        measures = "".join(f'<c:{name} val="{share:.5f}"/>' for name, share in shares)
        return (
            '<c:layout><c:manualLayout><c:layoutTarget val="inner"/><c:xMode val="edge"/><c:yMode val="edge"/>'
            f"{measures}</c:manualLayout></c:layout>"
        )

    # Kinds

    def _bar(self) -> str:
        lies = self._chart.data.kind == "bar"
        grouping = "stacked" if self._chart.stacked else "clustered"
        series = (self._series(i, marks, '<c:invertIfNegative val="0"/>') for i, marks in enumerate(self._chart.marks))
        return (
            f'<c:barChart><c:barDir val="{"bar" if lies else "col"}"/><c:grouping val="{grouping}"/>'
            '<c:varyColors val="0"/>'
            f'{"".join(series)}<c:gapWidth val="{round(self._chart.gap)}"/>'
            f'<c:overlap val="{round(self._chart.overlap)}"/>'
            f"{_axis_ids()}</c:barChart>{self._axes(lies)}"
        )

    def _line(self) -> str:
        series = (
            self._series(i, marks, self._dot(marks), behind=f'<c:smooth val="{int(marks.smooth)}"/>', filled=False)
            for i, marks in enumerate(self._chart.marks)
        )
        return (
            f'<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/>{"".join(series)}<c:marker val="1"/>'
            f"{_axis_ids()}</c:lineChart>{self._axes()}"
        )

    def _area(self) -> str:
        series = (self._series(i, marks) for i, marks in enumerate(self._chart.marks))
        return (
            f'<c:areaChart><c:grouping val="standard"/><c:varyColors val="0"/>{"".join(series)}{_axis_ids()}'
            "</c:areaChart>"
            f'{self._axes(between="midCat")}'
        )

    def _pie(self) -> str:
        series = (self._series(i, marks) for i, marks in enumerate(self._chart.marks))
        return (
            f'<c:pieChart><c:varyColors val="1"/>{"".join(series)}'
            f'<c:firstSliceAng val="{round(self._chart.first_angle) % 360}"/></c:pieChart>'
        )

    def _doughnut(self) -> str:
        series = (self._series(i, marks) for i, marks in enumerate(self._chart.marks))
        return (
            f'<c:doughnutChart><c:varyColors val="1"/>{"".join(series)}'
            f'<c:firstSliceAng val="{round(self._chart.first_angle) % 360}"/>'
            f'<c:holeSize val="{min(90, max(10, round(self._chart.hole)))}"/></c:doughnutChart>'
        )

    def _scatter(self) -> str:
        series = (
            self._series(i, marks, self._dot(marks), behind='<c:smooth val="0"/>', filled=False, axes=("xVal", "yVal"))
            for i, marks in enumerate(self._chart.marks)
        )
        return (
            f'<c:scatterChart><c:scatterStyle val="lineMarker"/><c:varyColors val="0"/>{"".join(series)}{_axis_ids()}'
            f'</c:scatterChart>{self._value_axis(self._chart.categories, CATEGORIES, VALUES, "b")}'
            f'{self._value_axis(self._chart.values, VALUES, CATEGORIES, "l")}'
        )

    # Series

    def _series(
        self,
        number: int,
        marks: Marks,
        before: str = "",
        behind: str = "",
        filled: bool = True,
        axes: tuple[str, str] = ("cat", "val"),
    ) -> str:
        data = self._chart.data
        series = data.series[number]
        look = self._look(marks.fill if filled else None, marks.stroke, keep_fill=filled and not marks.fill)
        upright = '<c:invertIfNegative val="0"/>' if data.kind in ("bar", "column") else ""
        points = "".join(
            f'<c:dPt><c:idx val="{i}"/>{upright}<c:bubble3D val="0"/>{self._look(fill, marks.stroke)}</c:dPt>'
            for i, fill in sorted(marks.points.items())
        )
        numeric = axes[0] == "xVal" and all(isinstance(category, (int, float)) for category in data.categories)
        return (
            f'<c:ser><c:idx val="{number}"/><c:order val="{number}"/><c:tx>{_texts(name_cell(number), [series.name])}'
            f"</c:tx>{look}{before}"
            f"{points}{self._labels(marks)}"
            f"<c:{axes[0]}>{(_numbers if numeric else _texts)(cells(None, len(data.categories)), data.categories)}"
            f"</c:{axes[0]}>"
            f"<c:{axes[1]}>{_numbers(cells(number, len(series.values)), series.values)}</c:{axes[1]}>{behind}</c:ser>"
        )

    def _look(self, fill: Paint | None, stroke: Stroke | None, keep_fill: bool = False) -> str:
        painted = "" if keep_fill else paint_xml(fill, UNIT, self._palette, self._embed)
        return f"<c:spPr>{painted}{stroke_xml(stroke, UNIT, self._palette, self._embed)}</c:spPr>"

    def _dot(self, marks: Marks) -> str:
        if not marks.dot_size:
            return '<c:marker><c:symbol val="none"/></c:marker>'
        size = min(72, max(2, round(marks.dot_size * 0.75)))
        return (
            f'<c:marker><c:symbol val="circle"/><c:size val="{size}"/>{self._look(marks.dot_fill, marks.dot)}'
            "</c:marker>"
        )

    def _labels(self, marks: Marks) -> str:
        if not marks.label:
            return ""
        place = f'<c:dLblPos val="{marks.label_place}"/>' if marks.label_place else ""
        return (
            f'<c:dLbls><c:numFmt formatCode="{escaped(marks.label_format)}" sourceLinked="0"/><c:spPr><a:noFill/>'
            "<a:ln><a:noFill/></a:ln>"
            f'</c:spPr>{self._font(marks.label)}{place}<c:showLegendKey val="0"/><c:showVal val="1"/>'
            '<c:showCatName val="0"/>'
            '<c:showSerName val="0"/><c:showPercent val="0"/><c:showBubbleSize val="0"/></c:dLbls>'
        )

    def _font(self, run: Run) -> str:
        return (
            f"<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr>{self._text.properties('defRPr', run, self._frame)}</a:pPr>"
            '<a:endParaRPr lang="en-US"/></a:p></c:txPr>'
        )

    # Axes

    def _axes(self, lies: bool = False, between: str = "between") -> str:
        categories = self._chart.categories
        way = "maxMin" if categories.reversed else "minMax"
        # Values stay at the foot even when the categories run backwards.
        crosses = "max" if categories.reversed else "autoZero"
        return (
            f'<c:catAx><c:axId val="{CATEGORIES}"/><c:scaling><c:orientation val="{way}"/></c:scaling>'
            f'<c:delete val="{int(not categories.label and not categories.line)}"/>'
            f'<c:axPos val="{"l" if lies else "b"}"/>'
            f'<c:numFmt formatCode="General" sourceLinked="0"/>{self._ticks(categories)}<c:crossAx val="{VALUES}"/>'
            '<c:crosses val="autoZero"/>'
            '<c:auto val="0"/><c:lblAlgn val="ctr"/><c:lblOffset val="100"/><c:noMultiLvlLbl val="1"/></c:catAx>'
            f'{self._value_axis(self._chart.values, VALUES, CATEGORIES, "b" if lies else "l", crosses, between)}'
        )

    def _value_axis(
        self, axis: Axis, own: int, other: int, side: str, crosses: str = "autoZero", between: str = "midCat"
    ) -> str:
        limits = "".join(
            f'<c:{name} val="{value!r}"/>'
            for name, value in (("max", axis.high), ("min", axis.low))
            if value is not None
        )
        grid = f"<c:majorGridlines>{self._line_look(axis.grid)}</c:majorGridlines>" if axis.grid else ""
        step = f'<c:majorUnit val="{axis.step!r}"/>' if axis.step else ""
        return (
            f'<c:valAx><c:axId val="{own}"/><c:scaling><c:orientation val="minMax"/>{limits}</c:scaling>'
            f'<c:delete val="{int(not axis.label and not axis.line)}"/><c:axPos val="{side}"/>{grid}'
            f'<c:numFmt formatCode="{escaped(axis.number_format)}" sourceLinked="0"/>{self._ticks(axis)}'
            f'<c:crossAx val="{other}"/><c:crosses val="{crosses}"/><c:crossBetween val="{between}"/>{step}</c:valAx>'
        )

    def _ticks(self, axis: Axis) -> str:
        place = "low" if axis.label else "none"
        font = self._font(axis.label) if axis.label else ""
        return (
            f'<c:majorTickMark val="none"/><c:minorTickMark val="none"/><c:tickLblPos val="{place}"/>'
            f"{self._line_look(axis.line)}{font}"
        )

    def _line_look(self, stroke: Stroke | None) -> str:
        return f"<c:spPr>{stroke_xml(stroke, UNIT, self._palette, self._embed)}</c:spPr>"


def _axis_ids() -> str:
    return f'<c:axId val="{CATEGORIES}"/><c:axId val="{VALUES}"/>'


def _texts(cell_range: str, texts: Sequence[object]) -> str:
    points = "".join(f'<c:pt idx="{i}"><c:v>{escaped(str(text))}</c:v></c:pt>' for i, text in enumerate(texts))
    return (
        f'<c:strRef><c:f>{cell_range}</c:f><c:strCache><c:ptCount val="{len(texts)}"/>{points}</c:strCache></c:strRef>'
    )


def _numbers(cell_range: str, values: Sequence[float | None]) -> str:
    points = "".join(
        f'<c:pt idx="{i}"><c:v>{value!r}</c:v></c:pt>' for i, value in enumerate(values) if value is not None
    )
    return (
        f"<c:numRef><c:f>{cell_range}</c:f><c:numCache><c:formatCode>General</c:formatCode>"
        f'<c:ptCount val="{len(values)}"/>{points}</c:numCache></c:numRef>'
    )
