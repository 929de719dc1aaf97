"""Documents as the application has them converted."""
import os
import tempfile
import unittest
from pathlib import Path
from typing import NamedTuple

from .script import run_script


class Converted(NamedTuple):
    code: int
    complaint: str
    text: str
    pictures: list[str]


def convert(test: unittest.TestCase, kind: str, data: bytes) -> Converted:
    folder = Path(test.enterContext(tempfile.TemporaryDirectory(prefix="documents and 文件 ")))
    document, output = folder / f".input-1.{kind}", folder / "1.md"
    document.write_bytes(data)
    options = ["--images", "filtered"] if kind == "pdf" else []
    ended = run_script(f"convert/{kind}_to_md.py", [document, "-o", output, *options])
    text = output.read_text(encoding="utf-8") if output.exists() else ""
    return Converted(ended.returncode, ended.stderr, text, sorted(file.name for file in folder.glob("1_files/*")))


def busy_seconds() -> float:
    """How long converters have worked until now. On a busy machine that is less than anybody has waited."""
    times = os.times()
    return times.children_user + times.children_system


def markdown(test: unittest.TestCase, kind: str, data: bytes) -> str:
    """Of a document that can be read."""
    converted = convert(test, kind, data)
    test.assertEqual((converted.code, converted.complaint), (0, ""))
    return converted.text
