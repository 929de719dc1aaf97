"""The JSON files of a project's `confirm_ui` folder."""
import hashlib
import json
from collections.abc import Callable
from functools import partial
from pathlib import Path
from typing import Any

from dazlib.replaced_file import write_json

from .refusal import Refusal

FOLDER = "confirm_ui"
TEMPLATES_GIVEN = "template_options.json"
STAGE_1 = "recommendations.stage1.json"
STAGE_2 = "recommendations.stage2.json"
RESULT = "result.json"
RECEIPT = "template_selection.json"


def _no_number(word: str) -> Any:
    raise ValueError(f"{word} is no number in JSON")


parse: Callable[[bytes], Any] = partial(json.loads, parse_constant=_no_number)


def digest_of(value: Any) -> str:
    """Of the value itself: neither blanks nor the order of keys change it."""
    text = json.dumps(value, ensure_ascii=False, sort_keys=True, separators=(",", ":"))
    return hashlib.sha256(text.encode()).hexdigest()


class Documents:
    def __init__(self, project: Path) -> None:
        self.project = project
        self.folder = project / FOLDER

    def bytes_of(self, name: str) -> bytes | None:
        """Nothing when there is no such file."""
        try:
            return (self.folder / name).read_bytes()
        except FileNotFoundError:
            return None

    def read(self, name: str) -> dict[str, Any] | None:
        data = self.bytes_of(name)
        if data is None:
            return None
        try:
            value = parse(data)
        except (ValueError, RecursionError):
            value = None
        if not isinstance(value, dict):
            raise Refusal(500, f"{name} is damaged")
        return value

    def write(self, name: str, value: dict[str, Any]) -> None:
        if self.folder.is_symlink():
            raise Refusal(500, f"{FOLDER} must be a folder of the project")
        write_json(self.folder / name, value)
