"""The templates that the user can choose from: those of the pack's own library, and those in workspaces named to us."""
import re
from collections.abc import Iterator
from pathlib import Path
from typing import Any

from .documents import STAGE_1, TEMPLATES_GIVEN, Documents, digest_of, parse

Candidate = dict[str, Any]

LIBRARY = Path(__file__).resolve().parents[2] / "templates"
KINDS = {"brand": "brands", "style": "styles", "layout": "layouts", "deck": "decks"}
"""Each kind of template with its folder in the library."""

KEPT = ".template_options.json"
SPEC = "design_spec.md"
_id = re.compile(r"[A-Za-z0-9_-]+")
_spec_of_kind = re.compile(rf"design_spec\.({'|'.join(KINDS)})\.[^/]+\.md")
_kind_line = re.compile(rf"^kind:[ \t]*({'|'.join(KINDS)})[ \t]*$", re.MULTILINE)
_heading = re.compile(r"^# +(\S.*)$", re.MULTILINE)


def template_options(documents: Documents) -> dict[str, Any] | None:
    """Nothing until both inputs are there.

    The options are built once for each pair of inputs: the application compares what it gets with what it got before, so
    a template that disappears in the meantime must not change them.
    """
    given, strategy = documents.read(TEMPLATES_GIVEN), documents.read(STAGE_1)
    if given is None or strategy is None:
        return None
    made_for = digest_of([given, strategy])
    kept = documents.read(KEPT)
    if kept is None or kept.get("made_for") != made_for:
        kept = {"made_for": made_for, "options": _options(given)}
        documents.write(KEPT, kept)
    return kept["options"]


def candidates(options: dict[str, Any]) -> dict[str, Candidate]:
    """All that can be chosen, by key."""
    offered = [*(one for kind in KINDS for one in options["library"][kind]), *options["explicit"]]
    return {candidate["key"]: candidate for candidate in offered}


def _options(given: dict[str, Any]) -> dict[str, Any]:
    named = given.get("explicit_workspace_roots")
    roots = [root for root in named if isinstance(root, str)] if isinstance(named, list) else []
    explicit = [one for position, root in enumerate(roots, 1) for one in _in_workspace(position, root)]
    options = {
        "schema_version": 1,
        "phase": "template",
        **({"lang": given["lang"]} if given.get("lang") else {}),
        "default_mode": given.get("default_mode", "free_design"),
        "library": {kind: list(_in_library(kind)) for kind in KINDS},
        "explicit": explicit,
        "preselected_keys": [explicit[0]["key"]] if len(roots) == len(explicit) == 1 else [],
    }
    return {**options, "options_sha256": digest_of(options)}


def _in_library(kind: str) -> Iterator[Candidate]:
    folder = LIBRARY / KINDS[kind]
    index = folder / "index.json"
    for name, about in sorted(parse(index.read_bytes()).items()) if index.is_file() else ():
        workspace = folder / name
        if _id.fullmatch(name) and (workspace / "templates" / SPEC).is_file():
            yield {
                "key": f"library:{kind}:{name}",
                "source": "library",
                "kind": kind,
                "id": name,
                "label": _title(workspace / "templates" / SPEC) or name,
                "summary": about.get("summary", ""),
                "workspace_root": str(workspace),
            }


def _in_workspace(position: int, root: str) -> Iterator[Candidate]:
    """One for each kind that the workspace has a design for. `root` stays as it was given: it is compared as text."""
    for kind, spec in _specs(Path(root)).items():
        yield {
            "key": f"explicit:{position}:{kind}",
            "source": "explicit",
            "kind": kind,
            "label": _title(spec) or Path(root).name,
            "workspace_root": root,
        }


def _specs(workspace: Path) -> dict[str, Path]:
    templates = workspace / "templates"
    by_kind = {found[1]: spec for spec in sorted(templates.glob("design_spec.*.md"), reverse=True)
               if (found := _spec_of_kind.fullmatch(spec.name)) and spec.is_file()}
    if by_kind:
        # Beside a design of no certain kind, nobody could say which of them counts.
        return {} if (templates / SPEC).is_file() else {kind: by_kind[kind] for kind in KINDS if kind in by_kind}
    for spec in (templates / SPEC, workspace / SPEC):
        if spec.is_file():
            kind = _kind_line.search(_front_matter(spec))
            return {kind[1]: spec} if kind else {}
    return {}


def _text(spec: Path) -> str:
    return spec.read_text(encoding="utf-8", errors="replace")


def _front_matter(spec: Path) -> str:
    text = _text(spec)
    return text.split("\n---", 1)[0] if text.startswith("---") else ""


def _title(spec: Path) -> str | None:
    heading = _heading.search(_text(spec))
    return heading[1].strip() if heading else None
