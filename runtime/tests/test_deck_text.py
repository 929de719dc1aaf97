import io
import random
import unittest
from errno import ENOSPC
from pathlib import Path
from tempfile import TemporaryDirectory
from unittest.mock import patch

from PIL import Image

from .converted import convert
from .foreign_deck import foreign_deck, place, shape, table


def picture(number: int, relation: str, words: str) -> str:
    return (
        f'<p:pic><p:nvPicPr><p:cNvPr id="{number}" name="Picture" descr="{words}"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr>'
        f'<p:blipFill><a:blip r:embed="{relation}"/></p:blipFill><p:spPr>{place(9, 9, 90, 90)}</p:spPr></p:pic>'
    )


def noise() -> bytes:
    """A picture that can't be packed into a few bytes."""
    file = io.BytesIO()
    Image.frombytes("RGB", (120, 120), random.Random(1).randbytes(43200)).save(file, "PNG")
    return file.getvalue()


class DeckText(unittest.TestCase):
    def test_each_slide_is_a_chapter(self):
        items = "".join(
            f'<a:p><a:pPr lvl="{level}"><a:buChar char="•"/></a:pPr><a:r><a:t>{word}</a:t></a:r></a:p>'
            for level, word in enumerate(("north", "harbour"))
        )
        sales = shape(2, "Sales", holder='type="title"') + shape(3, items) + table(4, ["Region", "2025"], ["North", "12"])
        converted = convert(self, "pptx", foreign_deck(sales, shape(2, "No title here")))
        self.assertEqual(
            converted.text,
            "## Sales\n\n- north\n  - harbour\n\n| Region | 2025 |\n| --- | --- |\n| North | 12 |\n\n"
            "## Slide 2\n\nNo title here\n",
        )

    def test_pictures_come_with_their_words_and_logos_stay_out(self):
        media = {"ppt/media/ships.png": noise(), "ppt/media/logo.png": noise()[:-1] + b"x"}
        links = {"ships": ("image", "../media/ships.png"), "logo": ("image", "../media/logo.png")}
        slides = [picture(2, "ships", "Ships in spring") + picture(3, "logo", "Us"), picture(2, "logo", "Us")]
        converted = convert(self, "pptx", foreign_deck(*slides, parts=media, relations=links))
        self.assertEqual(converted.pictures, ["image-01.png"])
        self.assertIn("![Ships in spring](1_files/image-01.png)", converted.text)

    def test_a_full_disk_is_not_taken_for_a_damaged_picture(self):
        from dazlib.documents.picture_folder import PictureFolder

        folder = PictureFolder(Path(self.enterContext(TemporaryDirectory())) / "1.md")
        self.assertIsNone(folder.save(lambda: b"GIF89a"))
        with patch.object(Path, "write_bytes", side_effect=OSError(ENOSPC, "No space left")):
            self.assertRaises(OSError, folder.save, noise)
