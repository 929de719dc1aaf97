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
