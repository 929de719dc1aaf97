import unittest

from dazlib.pptx.object_name import words

from .project import deck_of

NAMES = "//p:cNvPr[@id>1]/@name"


class ObjectNames(unittest.TestCase):
    def test_ids_become_words_and_codes_are_no_names(self):
        for identifier, name in (
            ("plan-a", "Plan A"),
            ("kpiRevenue", "KPI revenue"),
            ("bg_left", "Background left"),
            ("hr-costs", "HR costs"),
            ("step2", "Step 2"),
            ("标题", "标题"),
            ("text-12", ""),
            ("c3", ""),
            ("e7f3a2", ""),
            ("a98578b2-e5c9-4dcb", ""),
            ("xkq", ""),
            ("2", ""),
            ("", ""),
            ("very-" * 2000, ""),
        ):
            with self.subTest(identifier[:40]):
                self.assertEqual(words(identifier), name)

    def test_no_name_stands_twice_on_a_slide(self):
        rectangles = "".join(f'<rect id="{name}" width="9" height="9"/>' for name in ("r1", "card", "card-2"))
        names = deck_of(self, rectangles + '<use href="#card"/>' * 2).find(NAMES)
        self.assertEqual(names, ["Rectangle 1", "Card", "Card 2", "Card 3", "Card 4"])

    def test_chinese_slides_speak_chinese(self):
        deck = deck_of(
            self,
            '<text id="heading" x="60" y="80" font-size="36">年度经营回顾 2025</text>'
            '<rect id="card" y="200" width="90" height="40"/>'
            '<text id="words" x="60" y="400" font-size="16">新增客户</text>',
        )
        self.assertEqual(deck.find(NAMES), ["标题", "矩形 1", "文本框 1"])
