#!/usr/bin/env python3
"""Writes a PowerPoint deck from the SVG pages of a project: native, editable slides that look like the pages.

svg_to_pptx.py PROJECT --quick-generate -o DECK.pptx
svg_to_pptx.py WORKSPACE --roundtrip [--native-charts-and-tables] -o DECK.pptx
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, Failure, run  # noqa: E402


def export_quickly(folder: Path, output: Path) -> None:
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.export import export_project

    export_project(folder, output)


def export_changes(folder: Path, output: Path) -> None:
    from dazlib.roundtrip.export import export_workspace

    export_workspace(folder, output)


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("folder", type=Path, help="the project, with its pages in svg_output")
    mode = arguments.add_mutually_exclusive_group(required=True)
    mode.add_argument(
        "--quick-generate",
        action="store_const",
        dest="export",
        const=export_quickly,
        help="convert all pages, with native charts and tables",
    )
    mode.add_argument(
        "--roundtrip",
        action="store_const",
        dest="export",
        const=export_changes,
        help="write the changes on the pages of a converted deck back into it",
    )
    arguments.add_argument(
        "--native-charts-and-tables", action="store_true", help="understood for completeness: they always are native"
    )
    arguments.add_argument("-o", dest="output", type=Path, required=True, metavar="DECK.pptx")
    given = arguments.parse_args(words)
    if given.output.suffix != ".pptx":
        raise Failure("the output must be a .pptx file")
    if not given.folder.is_dir():
        raise Failure("the project folder does not exist")
    given.export(given.folder, given.output)
    return SUCCESS


if __name__ == "__main__":
    # The application gives round trips less time.
    run(main, longest_seconds=110 if "--roundtrip" in sys.argv else 280)
