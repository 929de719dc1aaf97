import json
import unittest

from .project import Project, page


def chart(values: list[float], name: str = "Sales") -> str:
    data = {"type": "column", "categories": ["a", "b"], "series": [{"name": name, "values": values}]}
    drawing = '<text x="100" y="300">a</text><text x="200" y="300">b</text>'
    return (
        '<g id="it" data-pptx-bounds="9 9 400 300" data-pptx-replace-with="chart">'
        f"<metadata>{json.dumps(data)}</metadata>{drawing}</g>"
    )


class Completeness(unittest.TestCase):
    """What a deck lacks is found by holding it against another page than its own."""

    def missing(self, written: str, given: str) -> list[str]:
        from dazlib.canvas import CANVASES
        from dazlib.completeness import missing
        from dazlib.drawing.draw import draw_page
        from dazlib.drawing.media import Pictures
        from dazlib.export import export_project
        from dazlib.quality.page import CheckedPage
        from dazlib.svg.document import Document

        project = Project(self, page(written))
        export_project(project.path, project.path / "deck.pptx")
        self.assertNotIn("completeness", str(project.report("deck")))
        document, canvas = Document(page(given).encode()), CANVASES["ppt169"]
        drawing = draw_page(document, Pictures(project.path, project.path), canvas)
        checked = CheckedPage("01_content.svg", document, drawing, canvas)
        return [issue.message for issue in missing((project.path / "deck.pptx").read_bytes(), [checked])]

    def test_every_text_is_on_its_slide_as_often_as_on_its_page(self):
        for written, given, lost in (
            ("<text>one</text><text>two</text>", "<text>two</text><text>one</text>", []),
            ("<text>12 of 120</text>", "<text>12 of 120</text><text>12</text>", ['the slide lacks the text "12"']),
            ("<text>one</text>", '<text>one</text><text opacity="0">two</text><defs><text>three</text></defs>', []),
            ("<text>• first</text><text y='20'>• second</text>", "<text>• first</text><text>• second</text>", []),
        ):
            with self.subTest(given):
                self.assertEqual(self.missing(written, given), lost)

    def test_the_number_of_a_page_is_that_of_its_slide(self):
        number = '<text id="number" x="1200" y="700" data-pptx-placeholder="slide-number">07</text>'
        self.assertEqual(self.missing(number, number), [])

    def test_every_chart_holds_the_given_data(self):
        self.assertEqual(self.missing(chart([1, 2]), chart([1, 2])), [])
        for written, given in ((chart([1, 2]), chart([1, 3])), (chart([1, 2]), chart([1, 2], "Costs"))):
            self.assertEqual(
                self.missing(written, given), ['the chart "it" doesn\'t hold the data that the page gives']
            )
        self.assertIn('the chart "it" is missing', self.missing("<text>a b</text>", chart([1, 2])))

    def test_a_ground_below_one_of_two_lines_hides_no_data(self):
        lines = "".join(
            f'<polyline points="100,{a} 200,{b} 300,{c}" fill="{fill}" stroke="#{color}"/>'
            for a, b, c, fill, color in ((250, 200, 150, "none", "FF0000"), (280, 260, 240, "#EEEEEE", "0000FF"))
        )
        names = "".join(f'<text x="{100 * at}" y="320" text-anchor="middle">{at}</text>' for at in (1, 2, 3))
        series = [{"name": "a", "values": [5, 10, 15]}, {"name": "b", "values": [2, 4, 6]}]
        data = json.dumps({"type": "line", "categories": ["1", "2", "3"], "series": series})
        drawn = f'<g id="it" data-pptx-replace-with="chart"><metadata>{data}</metadata>{lines}{names}</g>'
        self.assertEqual(self.missing(drawn, drawn), [])

    def test_bars_on_top_of_each_other_reach_farther_down_than_any_value(self):
        bars = "".join(
            f'<rect x="{180 + 100 * i}" y="{200 + top}" width="40" height="{high}"/>'
            for i, parts in enumerate((((0, 40), (40, 24)), ((0, 36), (-30, 30))))
            for top, high in parts
        )
        ticks = "".join(
            f'<text x="100" y="{204 - 2 * k}" text-anchor="end" font-size="12">{k}</text>' for k in (-40, -20, 0, 20)
        )
        names = '<text x="200" y="320" text-anchor="middle">a</text><text x="300" y="320" text-anchor="middle">b</text>'
        series = [{"name": "one", "values": [-20, -18]}, {"name": "two", "values": [-12, 15]}]
        data = json.dumps({"type": "column", "categories": ["a", "b"], "series": series})
        drawn = f'<g id="it" data-pptx-replace-with="chart"><metadata>{data}</metadata>{bars}{ticks}{names}</g>'
        self.assertEqual(self.missing(drawn, drawn), [])

    def test_no_axis_ends_before_a_value(self):
        # The labels on the page leave no room for a whole step above the value, so the axis has a limit.
        ticks = "".join(
            f'<text x="40" y="{284 - 20 * k}" text-anchor="end" font-size="12">{k}</text>' for k in (0, 5, 10)
        )
        bars = '<rect x="80" y="80" width="40" height="200"/><rect x="180" y="180" width="40" height="100"/>'
        heading = '<text x="20" y="60">Heading</text>'
        limited = chart([10, 5]).replace("</g>", f"{ticks}{bars}{heading}</g>")
        self.assertIn(
            'the axis of the chart "it" ends before the value 99',
            self.missing(limited, chart([10, 99]) + heading + ticks),
        )
