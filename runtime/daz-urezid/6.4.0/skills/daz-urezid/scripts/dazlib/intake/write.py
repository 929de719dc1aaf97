"""The two files that tell of a deck."""
import io
from pathlib import Path

from ..command import Failure
from ..reading.deck import Deck, read_deck
from ..replaced_file import write_json
from .content import slide_content
from .identity import Look
from .pictures import PictureFiles


def take_in(file: Path, folder: Path) -> None:
    """Writes what a deck says and how it looks to `folder`."""
    _write(read_deck(file), file.stem, folder)


def take_in_page(page: Path, project: Path, number: int, folder: Path) -> None:
    """The same for a page, as if it were slide `number` of the exported deck."""
    from ..export import deck_of_page

    _write(read_deck(io.BytesIO(deck_of_page(page, project, number))), page.stem, folder, number)


def _write(deck: Deck, stem: str, folder: Path, first_number: int = 1) -> None:
    count = len(deck.slide_parts)
    if not count:
        raise Failure("the deck has no slides")
    look, pictures, slides = Look(deck), PictureFiles(deck, folder), []
    for slide in deck.slides:
        look.add(slide)
        slide.number += first_number - 1
        slides.append({**slide_content(deck, slide, count), **pictures.of(slide)})
    for kind, more in pictures.repeated().items():
        slides[0][kind] += more
    width, height = round(deck.width), round(deck.height)
    canvas = {"width_px": width, "height_px": height, "aspect": width / height}
    write_json(folder / f"{stem}.identity.json", {"slide_count": count, "canvas": canvas, **look.record()})
    write_json(
        folder / f"{stem}.slide_library.json",
        {"slide_count": count, "canvas_px": {"width": width, "height": height}, "slides": slides},
    )
