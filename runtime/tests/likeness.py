#!/usr/bin/python3
"""How much slides look like their pages: likeness.py [FOLDER WITH svg_output ...] [--keep PICTURES]

For developers. Exports the given projects (or those in `pages`) with the pack's own script, draws the pages with
Chromium and the decks with LibreOffice, and prints the structural similarity of each pair as seen from a normal
distance: 1 is equal. Chromium's own PDF of such pages reaches 0.98. Fails below 0.93 for a page or 0.97 on average.
"""
import argparse
import os
import shutil
import subprocess
import sys
import tempfile
from pathlib import Path

HERE = Path(__file__).resolve().parent
SCRIPT = next(HERE.parent.glob("daz-urezid/*/skills/*/scripts/svg_to_pptx.py"))
PROGRAMS = {"chromium": "chromium", "soffice": "libreoffice-impress", "pdftoppm": "poppler-utils"}
WIDE, HIGH = 1280, 720
LEAST, LEAST_ON_AVERAGE = 0.93, 0.97


def main() -> int:
    arguments = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    arguments.add_argument("projects", type=Path, nargs="*", default=sorted((HERE / "pages").iterdir()))
    arguments.add_argument("--keep", type=Path, help="a folder for both pictures of each page, side by side")
    given = arguments.parse_args()
    missing = [package for program, package in PROGRAMS.items() if not shutil.which(program)]
    if missing:
        print(f"Not run: the packages {', '.join(missing)} are missing.", file=sys.stderr)
        return 2
    found = [
        (f"{project.name}/{name}", similarity)
        for project in given.projects
        for name, similarity in measured(project, given.keep)
    ]
    for name, similarity in found:
        print(f"{'✗' if similarity < LEAST else ' '} {similarity:.3f}  {name}")
    average = sum(similarity for _, similarity in found) / len(found)
    print(f"{average:.3f} on average")
    return int(average < LEAST_ON_AVERAGE or any(similarity < LEAST for _, similarity in found))


def measured(project: Path, keep: Path | None):
    with tempfile.TemporaryDirectory() as scratch:
        deck = Path(scratch) / "deck.pptx"
        copy = Path(scratch) / "project"
        shutil.copytree(project, copy)
        subprocess.run([sys.executable, "-B", SCRIPT, copy, "--quick-generate", "-o", deck], check=True)
        pages = sorted((project / "svg_output").glob("*.svg"))
        shape = (
            (HIGH * 4 // 3, HIGH) if 'viewBox="0 0 960 720"' in pages[0].read_text(encoding="utf-8") else (WIDE, HIGH)
        )
        for page, slide in zip(pages, draw_deck(deck, scratch, shape), strict=True):
            picture = draw_page(page, scratch, shape)
            yield page.name, similarity(picture, slide)
            if keep:
                keep.mkdir(parents=True, exist_ok=True)
                side_by_side(picture, slide).save(keep / f"{project.name}-{page.stem}.png")


def draw_page(page: Path, scratch: str, shape: tuple[int, int]):
    from PIL import Image

    picture = Path(scratch) / f"{page.stem}.png"
    flags = ["--headless", "--disable-gpu", "--no-first-run", "--hide-scrollbars", f"--user-data-dir={scratch}/browser"]
    flags += ["--no-sandbox"] if hasattr(os, "geteuid") and os.geteuid() == 0 else []
    subprocess.run(
        [
            "chromium",
            *flags,
            f"--window-size={shape[0]},{shape[1]}",
            f"--screenshot={picture}",
            page.resolve().as_uri(),
        ],
        check=True,
        capture_output=True,
        timeout=90,
    )
    return Image.open(picture).convert("RGB").resize(shape)


def draw_deck(deck: Path, scratch: str, shape: tuple[int, int]):
    from PIL import Image

    subprocess.run(
        [
            "soffice",
            f"-env:UserInstallation=file://{scratch}/office",
            "--headless",
            "--convert-to",
            "pdf",
            "--outdir",
            scratch,
            deck,
        ],
        check=True,
        capture_output=True,
        timeout=300,
    )
    subprocess.run(
        [
            "pdftoppm",
            "-png",
            "-scale-to-x",
            str(shape[0]),
            "-scale-to-y",
            str(shape[1]),
            deck.with_suffix(".pdf"),
            f"{scratch}/slide",
        ],
        check=True,
        timeout=120,
    )
    return [Image.open(picture).convert("RGB") for picture in sorted(Path(scratch).glob("slide-*.png"))]


def similarity(first, second) -> float:
    """The mean structural similarity of small windows, after a blur that hides how edges of letters are smoothed."""
    import numpy as np
    from PIL import ImageFilter

    def means(values, side=8):
        sums = np.cumsum(np.cumsum(np.pad(values, ((1, 0), (1, 0))), 0), 1)
        return (sums[side:, side:] - sums[:-side, side:] - sums[side:, :-side] + sums[:-side, :-side]) / side / side

    x, y = (
        np.asarray(picture.convert("L").filter(ImageFilter.GaussianBlur(1.5)), float) for picture in (first, second)
    )
    mx, my = means(x), means(y)
    vx, vy, both = means(x * x) - mx * mx, means(y * y) - my * my, means(x * y) - mx * my
    return float(
        ((2 * mx * my + 6.5025) * (2 * both + 58.5225) / ((mx * mx + my * my + 6.5025) * (vx + vy + 58.5225))).mean()
    )


def side_by_side(page, slide):
    from PIL import Image

    both = Image.new("RGB", (page.width * 2 + 8, page.height), "red")
    both.paste(page, (0, 0))
    both.paste(slide, (page.width + 8, 0))
    return both


if __name__ == "__main__":
    sys.exit(main())
