"""The fingerprint by which the application knows that a deck was made from the pages that were checked."""
import hashlib
from collections.abc import Sequence
from typing import Any

from .roster import Page


def fingerprint(pages: Sequence[Page]) -> dict[str, Any]:
    digest = hashlib.sha256()
    for page in pages:
        digest.update(f"{page.name}\0{page.sha256}\0".encode())
    return {
        "file_count": len(pages),
        "files": [{"file": page.name, "sha256": page.sha256} for page in pages],
        "digest": digest.hexdigest(),
    }
