"""Projects for tests, and the pack's scripts run on them as the application runs them."""
import json
import tempfile
from pathlib import Path
from subprocess import CompletedProcess
from typing import Any

from .deck import Deck
from .script import run_script


def page(content: str, role: str = "content", view_box: str = "0 0 1280 720") -> str:
    return f'<svg xmlns="http://www.w3.org/2000/svg" viewBox="{view_box}" data-pptx-page-role="{role}">{content}</svg>'


class Project:
    """A project folder, removed when the test ends. Its name has blanks and Chinese letters, as users' folders do."""

    def __init__(self, case, *pages: str, **files: bytes) -> None:
        scratch = tempfile.TemporaryDirectory()
        case.addCleanup(scratch.cleanup)
        self.path = Path(scratch.name) / "季度 报告"
        for number, text in enumerate(pages, 1):
            self.write(f"svg_output/{number:02}_content.svg", text.encode())
        for name, data in files.items():
            self.write(f"images/{name.replace('_', '.')}", data)

    def write(self, name: str, data: bytes) -> Path:
        path = self.path / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(data)
        return path

    def run(self, script: str, *words: str | Path) -> CompletedProcess[str]:
        return run_script(script, words)

    def export(self, name: str = "export-v001.pptx") -> CompletedProcess[str]:
        return self.run("svg_to_pptx.py", self.path, "--quick-generate", "-o", self.path / ".workflow-staging" / name)

    def report(self, name: str = "export-v001") -> dict[str, Any]:
        return json.loads((self.path / "validation" / f"{name}.report.json").read_text(encoding="utf-8"))


def deck_of(case, *contents: str, **files: bytes) -> Deck:
    """The deck of pages with the given contents, without the cost of a process."""
    from dazlib.export import export_project

    project = Project(case, *map(page, contents), **files)
    output = project.path / "deck.pptx"
    export_project(project.path, output)
    return Deck(output.read_bytes())
