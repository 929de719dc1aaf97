"""How one part of a package points to others."""
from urllib.parse import quote

from .xml import HEADER, RELATIONS, escaped

PACKAGE = "http://schemas.openxmlformats.org/package/2006"


class Relations:
    def __init__(self) -> None:
        self._ids: dict[tuple[str, str, str], str] = {}

    def to(self, kind: str, target: str) -> str:
        """The id of the relationship to another part."""
        return self._id(kind if kind.startswith("http") else f"{RELATIONS}/{kind}", target, "")

    def link(self, address: str) -> str:
        """The id of the relationship to a web address. An address with blanks would make PowerPoint offer a repair."""
        return self._id(f"{RELATIONS}/hyperlink", quote(address, safe="%/:=&?~#+!$,;'@()*[]"), ' TargetMode="External"')

    def _id(self, kind: str, target: str, mode: str) -> str:
        return self._ids.setdefault((kind, target, mode), f"rId{len(self._ids) + 1}")

    def __bool__(self) -> bool:
        return bool(self._ids)

    def xml(self) -> str:
        entries = (
            f'<Relationship Id="{name}" Type="{kind}" Target="{escaped(target)}"{mode}/>'
            for (kind, target, mode), name in self._ids.items()
        )
        return f'{HEADER}<Relationships xmlns="{PACKAGE}/relationships">{"".join(entries)}</Relationships>'
