import unittest

from .deck import NAMES
from .project import deck_of

TEXT = '<text x="60" y="{}" font-family="{}" font-size="{}" fill="{}">{}</text>'
TITLE = TEXT.format(80, "Georgia, SimSun", 36, "#0F172A", "What we have learnt")


class Theme(unittest.TestCase):
    """What people change in one place, for the whole deck."""

    def setUp(self):
        self.deck = deck_of(
            self,
            TITLE
            + TEXT.format(300, "Arial, SimHei", 16, "#334155", "Customers stay longer when somebody calls them.")
            + TEXT.format(400, "Arial", 16, "#64748B", "Own count")
            + TEXT.format(500, "Courier New", 16, "#2563EB", "code")
            + '<rect x="900" y="300" width="90" height="90" fill="#2563EB"/>',
            TITLE,
            TITLE.replace("#0F172A", "#2563EB"),
        )

    def test_text_in_the_fonts_of_headings_and_body_follows_the_theme(self):
        theme = self.deck.part("ppt/theme/theme1.xml")
        fonts = theme.xpath("//a:fontScheme//a:latin/@typeface | //a:fontScheme//a:ea/@typeface", namespaces=NAMES)
        self.assertEqual(fonts, ["Georgia", "SimSun", "Arial", "SimHei"])
        used = [run.xpath("a:latin/@typeface | a:ea/@typeface", namespaces=NAMES) for run in self.deck.find("//a:rPr")]
        # Who names no Chinese font has nothing against that of the theme.
        self.assertEqual(used[1:], [*[["+mn-lt", "+mn-ea"]] * 2, ["Courier New", "Courier New"]])

    def test_text_in_tinted_greys_has_no_accent_colour(self):
        colors = self.deck.find("//p:sp[not(.//p:ph)]//a:rPr/a:solidFill/*/@val")
        self.assertEqual(colors, ["tx1", "64748B", "accent1"])

    def test_titles_look_as_the_master_says_until_they_differ(self):
        master = self.deck.part("ppt/slideMasters/slideMaster1.xml")
        style = "//p:titleStyle/a:lvl1pPr/a:defRPr"
        lent = master.xpath(f"{style}/@sz | {style}//@val | {style}/a:latin/@typeface", namespaces=NAMES)
        self.assertEqual(lent, ["2700", "tx2", "+mj-lt"])
        said = [self.deck.find("//p:sp[.//p:ph]//a:rPr//@*[name()!='lang' and name()!='dirty']", i) for i in (1, 2, 3)]
        self.assertEqual(said, [[], [], ["accent1"]])

    def test_plain_text_stays_plain_where_most_slides_have_pictures(self):
        text = '<text x="60" y="300" font-size="20" font-weight="{}" data-pptx-placeholder="body">Words</text>'
        picture = '<rect x="{}" y="200" width="200" height="200" data-pptx-placeholder="{}"/>'
        aside = picture.format(800, "picture")
        pictures = [picture.format(60, "body") + aside] * 2
        deck = deck_of(self, *[text.format(700)] * 3, *pictures, text.format(400) + aside)
        master = deck.part("ppt/slideMasters/slideMaster1.xml")
        self.assertEqual(master.xpath("//p:bodyStyle/a:lvl1pPr/a:defRPr/@b", namespaces=NAMES), ["1"])
        layout = deck.part("ppt/slideLayouts/slideLayout6.xml")
        said = layout.xpath("//p:sp[.//p:ph[@idx=1]]//a:defRPr/@b", namespaces=NAMES)
        self.assertEqual(said + deck.find("//a:rPr/@b", 6), ["0"])
