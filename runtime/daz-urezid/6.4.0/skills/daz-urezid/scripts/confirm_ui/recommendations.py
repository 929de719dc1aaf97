"""Which document the user is to see next."""
from typing import Any

from .answers import strategy_of
from .documents import STAGE_1, STAGE_2, TEMPLATES_GIVEN, Documents
from .refusal import Refusal
from .template_options import template_options

NOT_READY = "the recommendations are not ready yet"


def stage_ready(documents: Documents) -> int | None:
    """The stage whose document can be had now."""
    if strategy_of(documents):
        return 2 if (documents.folder / STAGE_2).is_file() else None
    return 1 if all((documents.folder / name).is_file() for name in (STAGE_1, TEMPLATES_GIVEN)) else None


def recommendations(documents: Documents) -> dict[str, Any]:
    strategy = strategy_of(documents)
    return _design(documents, strategy) if strategy else _strategy(documents)


def _strategy(documents: Documents) -> dict[str, Any]:
    options = template_options(documents)
    document = documents.read(STAGE_1)
    if options is None or document is None:
        raise Refusal(404, NOT_READY)
    return {**document, "template_options": options}


def _design(documents: Documents, strategy: dict[str, Any]) -> dict[str, Any]:
    document = documents.read(STAGE_2)
    if document is None:
        raise Refusal(404, NOT_READY)
    if strategy["template_selection"]["mode"] == "templates" and "template_application" not in document:
        raise Refusal(409, "the recommendations do not say yet how the chosen templates apply")
    return document
