import io
import json
import unittest
import zipfile

from lxml import etree

from .deck import NAMES
from .project import deck_of


def marked(kind: str, data: object, drawing: str = "") -> str:
    text = json.dumps(data, ensure_ascii=False).replace("&", "&amp;").replace("<", "&lt;")
    return (
        f'<g id="it" data-pptx-bounds="100 100 400 300" data-pptx-replace-with="{kind}">'
        f'<metadata type="application/json">{text}</metadata>{drawing}</g>'
    )


def column_chart(values: list[float], extra: str = "", unit: float = 10) -> str:
    """Bars that stand on y = 400. One `unit` of a value is so many pixels high."""
    bars = "".join(
        f'<rect x="{120 + 100 * i}" y="{400 - unit * v}" width="60" height="{unit * v}" fill="#2563EB"/>'
        f'<text x="{150 + 100 * i}" y="420" text-anchor="middle">Q{i + 1}</text>'
        for i, v in enumerate(values)
    )
    data = {
        "type": "column",
        "categories": [f"Q{i + 1}" for i in range(len(values))],
        "series": [{"name": "Sales", "values": values}],
    }
    return marked("chart", data, bars + extra)


class Charts(unittest.TestCase):
    def test_open_with_the_data_that_the_page_gives(self):
        deck = deck_of(
            self,
            marked(
                "chart",
                {
                    "type": "line",
                    "categories": ["一月", "Feb <2>"],
                    "series": [{"name": "A & B", "values": [1.5, None]}, {"name": "C", "values": [-2, 3]}],
                },
            ),
        )
        self.assertEqual(list(deck.faults()), [])
        chart = deck.part("ppt/charts/chart1.xml")
        self.assertEqual(chart.xpath("//c:ser/c:tx//c:v/text()", namespaces=NAMES), ["A & B", "C"])
        self.assertEqual(chart.xpath("//c:ser/c:val//c:v/text()", namespaces=NAMES), ["1.5", "-2", "3"])
        book = zipfile.ZipFile(io.BytesIO(deck.archive.read("ppt/embeddings/workbook1.xlsx")))
        cells = {
            cell.get("r"): "".join(cell.itertext())
            for cell in etree.fromstring(book.read("xl/worksheets/sheet1.xml")).iter("{*}c")
        }
        self.assertEqual(
            cells, {"B1": "A & B", "C1": "C", "A2": "一月", "B2": "1.5", "C2": "-2", "A3": "Feb <2>", "C3": "3"}
        )

    def test_take_their_scale_from_the_drawing_and_leave_what_they_do_not_explain(self):
        deck = deck_of(self, column_chart([10, 20, 30], '<text x="300" y="90">A remark</text>'))
        chart = deck.part("ppt/charts/chart1.xml")
        frame = deck.find("//p:graphicFrame/p:xfrm/*")
        top, height = int(frame[0].get("y")) / 9525, int(frame[1].get("cy")) / 9525
        layout = {entry.tag.split("}")[1]: entry.get("val") for entry in chart.find(".//c:manualLayout", NAMES)}
        low, high = (float(chart.find(f".//c:valAx//c:{name}", NAMES).get("val")) for name in ("min", "max"))
        bottom = top + height * (float(layout["y"]) + float(layout["h"]))
        # One unit is still ten pixels high, and zero still lies at 400.
        self.assertAlmostEqual(height * float(layout["h"]) / (high - low), 10, 1)
        self.assertAlmostEqual(bottom + 10 * low, 400, 0)
        self.assertEqual(chart.xpath("//c:gapWidth/@val", namespaces=NAMES), ["67"])
        self.assertEqual(deck.paragraphs(), ["A remark"])

    def test_bars_on_top_of_each_other_are_stacked(self):
        bars = "".join(
            f'<rect x="{120 + 100 * i}" y="{400 - 10 * top}" width="60" height="{10 * height}" fill="{color}"/>'
            for i, (first, second) in enumerate([(10, 5), (12, 8)])
            for top, height, color in ((first, first, "#2563EB"), (first + second, second, "#F97316"))
        )
        labels = (
            '<text x="150" y="420" text-anchor="middle">a</text><text x="250" y="420" text-anchor="middle">b</text>'
        )
        series = [{"name": "one", "values": [10, 12]}, {"name": "two", "values": [5, 8]}]
        deck = deck_of(
            self, marked("chart", {"type": "column", "categories": ["a", "b"], "series": series}, bars + labels)
        )
        chart = deck.part("ppt/charts/chart1.xml")
        self.assertEqual(chart.xpath("//c:grouping/@val | //c:overlap/@val", namespaces=NAMES), ["stacked", "100"])
        self.assertEqual(chart.xpath("//c:valAx//c:max/@val", namespaces=NAMES), ["20"])

    def test_labels_that_no_office_axis_could_place_stay_texts(self):
        bars = "".join(
            f'<text x="100" y="{140 + 60 * i}">{name}</text><rect x="100" y="{150 + 60 * i}" width="300" height="16"/>'
            f'<rect x="100" y="{150 + 60 * i}" width="{value * 10}" height="16" fill="#2563EB"/>'
            f'<text x="400" y="{140 + 60 * i}" text-anchor="end">{value}</text>'
            for i, (name, value) in enumerate([("North", 20), ("South", 12)])
        )
        series = [{"name": "Sales", "values": [20, 12]}]
        deck = deck_of(self, marked("chart", {"type": "bar", "categories": ["North", "South"], "series": series}, bars))
        chart = deck.part("ppt/charts/chart1.xml")
        self.assertEqual(deck.paragraphs(), ["North", "20", "South", "12"])
        self.assertEqual(chart.xpath("//c:catAx/c:tickLblPos/@val", namespaces=NAMES), ["none"])
        # The grounds of the bars lie behind the chart, all texts before it.
        order = [thing.tag.split("}")[1] for thing in deck.named("it") if thing.tag.endswith(("sp", "graphicFrame"))]
        self.assertEqual(order, ["sp"] * 2 + ["graphicFrame"] + ["sp"] * 4)

    def test_labels_are_formats_of_the_values(self):
        for values, texts, code in (
            ([0.1, 0.25], ["10%", "25%"], "0%"),
            ([10, 25], ["10%", "25%"], '0"%"'),
            ([12400, 9800], ["12.4k", "9.8k"], '0.0,"k"'),
            ([3, 1200], ["€3", "€1,200"], '"€"#,##0'),
            ([4, 7.5], ["+4.0", "+7.5"], "+0.0;-0.0;0.0"),
        ):
            with self.subTest(texts):
                height = 200 / max(values)
                labels = "".join(
                    f'<text x="{150 + 100 * i}" y="{390 - height * value}" text-anchor="middle">{text}</text>'
                    for i, (value, text) in enumerate(zip(values, texts))
                )
                deck = deck_of(self, column_chart(values, labels, height))
                formats = deck.part("ppt/charts/chart1.xml").xpath("//c:dLbls/c:numFmt/@formatCode", namespaces=NAMES)
                self.assertEqual((formats, deck.paragraphs()), ([code], []))

    def test_lines_may_have_gaps(self):
        names = "".join(
            f'<text x="{100 + 50 * i}" y="420" text-anchor="middle">{name}</text>' for i, name in enumerate("abcd")
        )
        line = '<path d="M100 300L150 280M250 200" fill="none" stroke="#FF0000" stroke-width="3"/>'
        series = [{"name": "Users", "values": [10, 12, None, 20]}]
        deck = deck_of(self, marked("chart", {"type": "line", "categories": [*"abcd"], "series": series}, line + names))
        look = deck.part("ppt/charts/chart1.xml").find(".//c:ser/c:spPr", NAMES)
        self.assertEqual(deck.colors(look), ["FF0000"])
        self.assertEqual(len(deck.find("//p:sp")), 0)

    def test_a_ring_behind_an_arc_is_the_rest_of_the_whole(self):
        ring = (
            '<circle cx="300" cy="250" r="80" fill="none" stroke="#CCCCCC" stroke-width="20"/>'
            '<path d="M300 170A80 80 0 1 1 220 250" fill="none" stroke="#00AA00" stroke-width="20"/><text>75%</text>'
        )
        series = [{"name": "Progress", "values": [75, 25]}]
        data = {"type": "doughnut", "categories": ["Done", "Left"], "series": series}
        deck = deck_of(self, marked("chart", data, ring))
        points = deck.part("ppt/charts/chart1.xml").findall(".//c:dPt/c:spPr", NAMES)
        self.assertEqual([deck.colors(point)[0] for point in points], ["00AA00", "CCCCCC"])
        self.assertEqual(deck.paragraphs(), ["75%"])

    def test_a_drawing_that_does_not_show_the_values_still_lends_its_look_and_headings(self):
        bars = "".join(
            f'<rect x="{150 + i * 90}" y="{200 + i}" width="60" height="150" fill="#AA00AA"/>' for i in range(2)
        )
        data = {"type": "column", "categories": ["a", "b"], "series": [{"name": "s", "values": [1, 9]}]}
        card = '<rect x="90" y="90" width="420" height="320" fill="#EEEEEE"/>'
        deck = deck_of(self, marked("chart", data, f'{card}<text x="120" y="130">A heading</text>{bars}'))
        self.assertEqual(deck.colors(deck.part("ppt/charts/chart1.xml").find(".//c:ser/c:spPr", NAMES))[0], "AA00AA")
        self.assertEqual(deck.paragraphs(), ["A heading"])
        self.assertEqual(len(deck.find("//p:sp")), 2)

    def test_every_kind_is_valid_with_and_without_a_drawing(self):
        for kind in ("bar", "column", "line", "pie", "area", "doughnut", "scatter"):
            with self.subTest(kind):
                data = {"type": kind, "title": "T", "categories": [1, 2], "series": [{"name": "S", "values": [3, 4]}]}
                self.assertEqual(list(deck_of(self, marked("chart", data)).faults()), [])

    def test_data_that_can_not_be_used_leaves_the_drawing(self):
        for kind, data in (
            ("chart", {"type": "radar"}),
            ("chart", {"type": "bar", "series": [{"values": ["x"]}]}),
            ("table", {}),
            ("map", {}),
        ):
            with self.subTest(kind=kind, data=data):
                deck = deck_of(self, marked(kind, data, "<text>Drawn</text>"))
                self.assertEqual((deck.find("//p:graphicFrame"), deck.paragraphs()), ([], ["Drawn"]))


class Tables(unittest.TestCase):
    ROWS = [["Region", "2025"], ["North", "12"], ["South", "9"]]

    def drawing(self) -> str:
        cells = "".join(
            f'<text x="{120 + 200 * j}" y="{130 + 50 * i}" font-size="16" fill="#123456">{text}</text>'
            for i, row in enumerate(self.ROWS)
            for j, text in enumerate(row)
        )
        line = '<line x1="100" y1="200" x2="500" y2="200" stroke="#FF0000"/>'
        return f'<rect x="100" y="100" width="400" height="50" fill="#DDEEFF"/>{cells}{line}'

    def test_look_as_drawn(self):
        deck = deck_of(self, marked("table", {"rows": self.ROWS}, self.drawing()))
        self.assertEqual(list(deck.faults()), [])
        self.assertEqual(deck.paragraphs(), [text for row in self.ROWS for text in row])
        self.assertEqual(len(deck.find("//p:sp | //p:cxnSp")), 0)
        self.assertEqual([round(int(height) / 9525) for height in deck.find("//a:tr/@h")], [50, 50, 50])
        fills = [deck.colors(cell) for cell in deck.find("//a:tcPr/a:solidFill")]
        self.assertEqual(fills, [["DDEEFF"]] * 2)
        self.assertEqual([deck.colors(line) for line in deck.find("//a:lnB[a:solidFill]")], [["FF0000"]] * 2)

    def test_are_never_part_of_a_group(self):
        card, remark = '<rect x="90" y="90" width="420" height="320" rx="9"/>', '<text x="300" y="380">A remark</text>'
        table = marked("table", {"rows": self.ROWS}, card + self.drawing() + remark * 2)
        deck = deck_of(self, f'<g id="outer"><path d="M0 0H9V9"/>{table}</g>')
        things = deck.find("/p:sld/p:cSld/p:spTree/*[*/p:cNvPr[@id > 1]]")
        self.assertEqual([thing.tag.split("}")[1] for thing in things], ["grpSp", "graphicFrame", "grpSp"])
        self.assertEqual(deck.named("it").tag.split("}")[1], "graphicFrame")

    def test_merge_cells(self):
        rows = [[{"text": "Both", "colspan": 2}], [{"text": "Tall", "rowspan": 2}, {"text": "a"}], [{"text": "b"}]]
        deck = deck_of(self, marked("table", {"rows": rows}))
        self.assertEqual(list(deck.faults()), [])
        spans = [[dict(cell.attrib) for cell in row.findall("a:tc", NAMES)] for row in deck.find("//a:tr")]
        self.assertEqual(spans, [[{"gridSpan": "2"}, {"hMerge": "1"}], [{"rowSpan": "2"}, {}], [{"vMerge": "1"}, {}]])
