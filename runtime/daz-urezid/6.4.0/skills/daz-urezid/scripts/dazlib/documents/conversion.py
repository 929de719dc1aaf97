"""What all converters of documents have in common: their arguments, their limits and their output."""
from collections.abc import Callable, Sequence
from pathlib import Path

from ..command import SUCCESS, Arguments, Failure, run
from ..memory_limit import limit_memory
from ..replaced_file import replace_file
from .picture_folder import PictureFolder

MOST_MEBIBYTES = 480
LONGEST_SECONDS = 120
MOST_CHARACTERS = 8_000_000
"""The application refuses texts of more than 32 MiB."""

Converter = Callable[[Path, PictureFolder], str]


def convert_with(title: str, load: Callable[[], Converter]) -> None:
    """Runs a converter's script. `load` imports what reads the document, which may be missing on this machine."""

    def main(words: Sequence[str]) -> int:
        arguments = Arguments(title)
        arguments.add_argument("document", type=Path)
        arguments.add_argument("-o", dest="output", type=Path, required=True, metavar="TEXT.md")
        arguments.add_argument("--images", choices=("filtered",), default="filtered", help="leave out ornaments")
        given = arguments.parse_args(words)
        limit_memory(MOST_MEBIBYTES)
        try:
            convert = load()
        except ModuleNotFoundError as error:
            raise Failure(f"the Python module {error.name} is missing") from error
        text = convert(given.document, PictureFolder(given.output))
        if not any(map(str.isalnum, text)):
            raise Failure("no readable text")
        if len(text) > MOST_CHARACTERS:
            text = f"{text[:MOST_CHARACTERS]}\n\n(The document is longer: its text ends here.)\n"
        replace_file(given.output, text.encode("utf-8", "replace"))
        return SUCCESS

    run(main, LONGEST_SECONDS)
