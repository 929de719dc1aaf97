import os
import re
import select
import signal
import tempfile
import unittest
import zlib
from contextlib import suppress

from .project import Project, page
from .script import run_apart

NESTED = 100_000


def png(width: int, height: int) -> bytes:
    """A picture that claims a size and holds next to nothing."""

    def chunk(kind: bytes, data: bytes) -> bytes:
        return len(data).to_bytes(4, "big") + kind + data + zlib.crc32(kind + data).to_bytes(4, "big")

    header = width.to_bytes(4, "big") + height.to_bytes(4, "big") + bytes([8, 2, 0, 0, 0])
    return (
        b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", header) + chunk(b"IDAT", zlib.compress(bytes(99))) + chunk(b"IEND", b"")
    )


class HostilePages(unittest.TestCase):
    def test_end_in_a_message(self):
        from dazlib.command import Failure
        from dazlib.export import export_project

        entities = '<!DOCTYPE svg [<!ENTITY a "aaaaaaaaaa"><!ENTITY b "&a;&a;&a;&a;&a;">]>' + page("<text>&b;</text>")
        uses = "".join(
            f'<g id="u{i}">{f"<use href=%s#u{i - 1}%s/>" % (chr(34), chr(34)) * 10}</g>' for i in range(1, 9)
        )
        for name, text, reason in (
            ("entities", entities, "document types"),
            (
                "an outside entity",
                '<!DOCTYPE svg [<!ENTITY a SYSTEM "file:///etc/passwd">]>' + page("<text>&a;</text>"),
                "document types",
            ),
            ("a path of ten megabytes", page(f'<path d="M0 0{"L1 1" * 2_480_000}"/>'), "segments"),
            ("nested groups", page("<g>" * NESTED + "</g>" * NESTED), "depth"),
            (
                "references that multiply",
                page(f'<defs><g id="u0"><path/></g>{uses}</defs><use href="#u8"/>'),
                "more than",
            ),
            ("a reference to itself", page('<g id="a"><use href="#a"/></g>'), "nested"),
            ("a symbol in itself", page('<symbol id="a"><use href="#a"/></symbol><use href="#a"/>'), "nested"),
        ):
            with self.subTest(name):
                project = Project(self, text)
                with self.assertRaisesRegex(Failure, reason) as refused:
                    export_project(project.path, project.path / "deck.pptx")
                self.assertLess(len(str(refused.exception)), 200)

    def test_hold_megabytes_of_junk_without_end(self):
        from dazlib.svg.document import Document
        from dazlib.svg.length import angle, length, numbers
        from dazlib.svg.matrix import parse_transform
        from dazlib.svg.path import parse_path, parse_points
        from dazlib.svg.style import ROOT_STYLE
        from dazlib.svg.stylesheet import Stylesheet, parse_declarations
        from dazlib.svg.unreadable import UnreadablePage

        readers = {
            "a style sheet": lambda junk: Stylesheet([junk, f"a{{{junk}", f"{junk}{{a:b}}"]),
            "declarations": parse_declarations,
            "a font": lambda junk: ROOT_STYLE.child({"--a": junk, "font": f"12px/{junk}", "fill": f"var(--a){junk}"}),
            "a weight": lambda junk: ROOT_STYLE.child({"font-weight": junk}).weight,
            "lengths": lambda junk: [read(f"1{junk}!") for read in (length, numbers, angle)],
            "a transform": parse_transform,
            "a path": lambda junk: parse_path(f"M0 0A{junk}"),
            "points": lambda junk: parse_points(junk, True),
            "a page": lambda junk: Document(page(f"<style>{junk}</style>").encode()),
        }
        pieces = (
            "a",
            "1",
            " ",
            "a(",
            "{",
            "}",
            "/*",
            ";",
            "(;",
            ":",
            "@",
            "[a=",
            "1.",
            "1e",
            ",",
            ">",
            "var(--a)",
            "-",
        )

        def read_all() -> None:
            for read in readers.values():
                for piece in pieces:
                    with suppress(UnreadablePage):
                        read(piece * (300_000 // len(piece)))
            os._exit(0)

        self.assertEqual(run_apart(read_all), 0)

    def test_end_also_in_the_midst_of_one_long_call(self):
        from dazlib.command import FAILURE, run

        with tempfile.TemporaryFile() as errors:
            endless = "a" * 99
            code = run_apart(lambda: run(lambda _: re.match("(a+)+!", endless), 0.5), errors=errors.fileno())
            self.assertEqual((code, os.pread(errors.fileno(), 999, 0)), (FAILURE, b"the work takes too long\n"))

    def test_end_also_when_nobody_waits_for_them_any_more(self):
        from dazlib.command import run

        def work(_) -> int:
            os.kill(os.getppid(), signal.SIGKILL)
            return bool(re.match("(a+)+!", "a" * 99))

        alive, held = os.pipe()
        self.assertEqual(run_apart(lambda: run(work, 0.5)), -signal.SIGKILL)
        os.close(held)
        self.assertEqual(select.select([alive], [], [], 30)[0], [alive])
        os.close(alive)

    def test_may_paint_lines_with_patterns_and_blur_beyond_measure(self):
        pattern = '<pattern id="p" width="{}" height="40" patternUnits="{}"><rect width="9" height="9"/></pattern>'
        line = '<line x1="2" y1="9" x2="30" y2="9" stroke="url(#p)"/>'
        blur = '<filter id="f"><feGaussianBlur stdDeviation="{}"/></filter>'
        for content in (
            pattern.format(40, "userSpaceOnUse") + line,
            pattern.format(1, "objectBoundingBox") + line,
            blur.format(-5) + '<ellipse rx="50" ry="10" filter="url(#f)"/>',
            blur.format(9_999_999) + '<image width="0.01" height="30" href="../images/a.png" filter="url(#f)"/>',
        ):
            with self.subTest(content):
                self.assertEqual(Project(self, page(content), a_png=png(3, 3)).export().returncode, 0)

    def test_name_only_files_of_their_project(self):
        references = (
            "../../../../../../../../../../etc/passwd",
            "/etc/passwd",
            "file:///etc/passwd",
            "http://127.0.0.1:9/a.png",
            "../images/link.png",
            "../images/pipe.png",
            "../images/huge.png",
            "../images/zip.png",
            "data:image/png;base64,####",
            "a/" * 300_000,
        )
        pictures = "".join(f'<image width="9" height="9" href="{reference}"/>' for reference in references)
        project = Project(self, page(pictures), huge_png=png(60_000, 60_000), zip_png=b"PK\x03\x04" + bytes(100))
        os.symlink("/etc/passwd", project.path / "images" / "link.png")
        os.mkfifo(project.path / "images" / "pipe.png")
        self.assertEqual(project.export().returncode, 0)
        blocking = project.report()["quality"]["categories"]["blocking"]
        self.assertEqual(blocking["count"], len(references))
        self.assertNotIn("root:", str(blocking))
