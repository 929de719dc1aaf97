"""What styles say of the paragraphs and words that use them."""
import re

from lxml.etree import _Element as Element

from .names import is_on, value, w, whole

TEXT_LEVEL = 9
"""The outline level of what is no heading."""
DEEPEST = 30
_heading_name = re.compile(r"heading ([1-9])$", re.I).match


class Styles:
    def __init__(self, root: Element | None) -> None:
        styles = root.findall(w("style")) if root is not None else []
        self._styles = {style.get(w("styleId"), ""): style for style in styles}
        self._default = next(
            (s.get(w("styleId"), "") for s in styles if s.get(w("type")) == "paragraph" and s.get(w("default")) == "1"),
            "",
        )

    def of(self, paragraph: Element | None) -> str:
        """The style of a paragraph, given its `w:pPr`."""
        named = value(paragraph.find(w("pStyle"))) if paragraph is not None else ""
        return named if named in self._styles else self._default

    def name(self, style: str) -> str:
        found = self._styles.get(style)
        return value(found.find(w("name"))).lower() if found is not None else ""

    def find(self, style: str, *path: str) -> tuple[Element | None, str]:
        """A property from a style or the nearest that it is based on, and the style that gives it."""
        for _ in range(DEEPEST):
            element = self._styles.get(style)
            if element is None:
                break
            found = element.find("/".join(map(w, path)))
            if found is not None:
                return found, style
            style = value(element.find(w("basedOn")))
        return None, ""

    def level(self, properties: Element | None) -> int | None:
        """The level of a heading, from 1."""
        own = properties.find(w("outlineLvl")) if properties is not None else None
        style = self.of(properties)
        given = own if own is not None else self.find(style, "pPr", "outlineLvl")[0]
        if given is not None:
            outline = whole(value(given), TEXT_LEVEL)
            return outline + 1 if outline < TEXT_LEVEL else None
        if found := _heading_name(self.name(style)):
            return int(found[1])
        return {"title": 1, "subtitle": 2}.get(self.name(style))

    def hides(self, run: Element | None, paragraph_style: str) -> bool:
        """Whether the words of a run are hidden, given its `w:rPr`."""
        own = run.find(w("vanish")) if run is not None else None
        if own is None and run is not None:
            own = self.find(value(run.find(w("rStyle"))), "rPr", "vanish")[0]
        return is_on(own if own is not None else self.find(paragraph_style, "rPr", "vanish")[0])

    def is_bold(self, run: Element | None, paragraph_style: str) -> bool:
        own = run.find(w("b")) if run is not None else None
        return is_on(own if own is not None else self.find(paragraph_style, "rPr", "b")[0])
