"""Speaker notes that a page carries itself: `<metadata data-pptx-notes="">` in the root, a paragraph for each line."""
from .svg.document import Element

MARK = "data-pptx-notes"


def written_notes(root: Element) -> str:
    found = next((child for child in root.iterchildren("{*}metadata") if child.get(MARK) is not None), None)
    lines = "".join(found.itertext()).strip().splitlines() if found is not None else []
    return "\n".join(line.strip() for line in lines)
