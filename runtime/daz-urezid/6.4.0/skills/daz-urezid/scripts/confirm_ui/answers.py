"""What the user has decided: checked, kept in the project, and made into a receipt for the chosen templates."""
import hashlib
from datetime import datetime, timezone
from typing import Any

from .documents import RECEIPT, RESULT, STAGE_1, Documents, digest_of
from .refusal import Refusal
from .template_options import candidates, template_options

Payload = dict[str, Any]

TEXTS = {
    "audience", "communication_intent", "audience_outcome", "core_message", "delivery_context", "artifact_afterlife",
    "content_divergence",
}
STRATEGY_NEEDS = {"stage", "canvas", "template_selection", *TEXTS}
STRATEGY_MAY = {"primary_language"}
DESIGN_NEEDS = {
    "stage", "canvas", "primary_language", "page_count", "mode", "visual_style", "color", "icons", "typography",
    "image_usage", "generation_mode", "refine_spec", *TEXTS,
}
DESIGN_MAY = {
    "mode_behavior", "visual_style_behavior", "delivery_purpose", "image_notes", "image_ai_path", "image_strategy",
    "proactive_speaker_notes", "proactive_custom_animations", "proactive_narration_audio", "design_spec_depth",
    "template_application",
}
STRATEGY_KEPT = ("stage1_sha256", "stage1_confirmed_at", "template_selection")
"""Of the first answer, these outlive the second one."""


def strategy_of(documents: Documents) -> dict[str, Any] | None:
    """What is kept of the first answer, unless the recommendations that it answered have been replaced."""
    result = documents.read(RESULT) or {}
    if any(key not in result for key in STRATEGY_KEPT) or result["stage1_sha256"] != _strategy_digest(documents):
        return None
    return {key: result[key] for key in STRATEGY_KEPT}


def confirm(documents: Documents, payload: Any) -> None:
    if not isinstance(payload, dict) or payload.get("stage") not in ("stage1", "final"):
        raise Refusal(400, "the stage of the answer must be stage1 or final")
    result = _confirmed_strategy(documents, payload) if payload["stage"] == "stage1" else _design(documents, payload)
    documents.write(RESULT, result)


def write_receipt(documents: Documents) -> None:
    """Tells which templates were chosen. Writing it again gives the same file."""
    strategy = strategy_of(documents)
    if strategy is None:
        raise Refusal(409, "the strategy has not been confirmed yet")
    selection = strategy["template_selection"]
    options, chosen = _chosen(documents, selection)
    selections = [_selection(candidate) for candidate in chosen]
    documents.write(RECEIPT, {
        "schema_version": 1,
        "phase": "template",
        "status": "confirmed",
        "mode": selection["mode"],
        "selections": selections,
        "options_sha256": options["options_sha256"],
        "selection_sha256": digest_of({"mode": selection["mode"], "selections": selections}),
        "confirmed_at": strategy["stage1_confirmed_at"],
    })


def _confirmed_strategy(documents: Documents, payload: Payload) -> Payload:
    _require_keys(payload, STRATEGY_NEEDS, STRATEGY_MAY)
    _chosen(documents, payload["template_selection"])
    language = payload.get("primary_language") or (documents.read(STAGE_1) or {}).get("primary_language")
    now = _now()
    return {
        **payload,
        "primary_language": language,
        "status": "stage1-confirmed",
        "confirmed_at": now,
        "stage1_confirmed_at": now,
        "stage1_sha256": _strategy_digest(documents),
    }


def _design(documents: Documents, payload: Payload) -> Payload:
    _require_keys(payload, DESIGN_NEEDS, DESIGN_MAY)
    strategy = strategy_of(documents)
    if strategy is None:
        raise Refusal(409, "the strategy has not been confirmed yet")
    return {**payload, "status": "confirmed", "confirmed_at": _now(), **strategy}


def _require_keys(payload: Payload, needed: set[str], allowed: set[str]) -> None:
    if unknown := sorted(payload.keys() - needed - allowed):
        raise Refusal(400, f"unknown fields: {', '.join(unknown)[:200]}")
    if missing := sorted(needed - payload.keys()):
        raise Refusal(400, f"missing fields: {', '.join(missing)}")
    if wrong := sorted(key for key in TEXTS | {"canvas"} if not isinstance(payload[key], str)):
        raise Refusal(400, f"these must be texts: {', '.join(wrong)}")


def _chosen(documents: Documents, selection: Any) -> tuple[dict[str, Any], list[dict[str, Any]]]:
    """The options that were offered, and those among them that the selection names."""
    mode, keys = _parts(selection)
    options = template_options(documents)
    if options is None:
        raise Refusal(409, "no templates have been offered yet")
    offered = candidates(options)
    if any(key not in offered for key in keys):
        raise Refusal(400, "a chosen template was not offered")
    chosen = [offered[key] for key in keys]
    if len({candidate["kind"] for candidate in chosen}) < len(chosen):
        raise Refusal(400, "only one template of each kind can be chosen")
    if len({candidate["workspace_root"] for candidate in chosen if candidate["source"] == "explicit"}) > 1:
        raise Refusal(400, "templates of several workspaces cannot be combined")
    return options, chosen


def _parts(selection: Any) -> tuple[str, list[str]]:
    if isinstance(selection, dict) and selection.keys() == {"mode", "selection_keys"}:
        mode, keys = selection["mode"], selection["selection_keys"]
        if isinstance(keys, list) and all(isinstance(key, str) for key in keys):
            if (mode == "templates" and keys) or (mode == "free_design" and not keys):
                return mode, keys
    raise Refusal(400, "template_selection must be a free design without templates, or name some")


def _selection(candidate: dict[str, Any]) -> dict[str, Any]:
    return {key: candidate[key] for key in ("source", "kind", "id", "workspace_root") if key in candidate}


def _strategy_digest(documents: Documents) -> str:
    return hashlib.sha256(documents.bytes_of(STAGE_1) or b"").hexdigest()


def _now() -> str:
    return datetime.now(timezone.utc).isoformat(timespec="milliseconds").replace("+00:00", "Z")
