"""The rules of `<style>` elements: type, class, id and attribute selectors with descendants and children."""
import re
from collections import defaultdict
from collections.abc import Iterable, Iterator, Mapping
from typing import NamedTuple

from lxml.etree import _Element as Element

Declarations = dict[str, str]

_part = re.compile(r"""([.#]?)([\w-]+|\*)|\[([\w:-]+)(?:=["']?([^"'\]]*)["']?)?\]""")
_compound = re.compile(r"(?:[\w-]+|\*)?(?:[.#][\w-]+|\[[^\]]*\])*")
_divider = re.compile(r"[();]")
LONGEST_SELECTOR = 1000
MAX_RULES = 2000
MAX_COMPARISONS = 2_000_000
"""Of elements with selectors, on one page. No drawing needs as many; from there on rules apply to nothing."""


class Compound(NamedTuple):
    """What one element must be: "text.title#first"."""

    tag: str | None
    id: str | None
    classes: frozenset[str]
    attributes: tuple[tuple[str, str], ...]

    def matches(self, element: Element) -> bool:
        return (
            (self.tag is None or local_name(element) == self.tag)
            and (self.id is None or element.get("id") == self.id)
            and (not self.classes or self.classes <= set(element.get("class", "").split()))
            and all(
                element.get(name) is not None and value in ("", element.get(name)) for name, value in self.attributes
            )
        )


class Rule(NamedTuple):
    weight: tuple[int, int, int, int]
    """Specificity, then the order of appearance."""
    subject: Compound
    ancestors: tuple[tuple[str, Compound], ...]
    """From the nearest outwards, each with " " for any ancestor or ">" for the parent."""
    normal: Declarations
    important: Declarations


def local_name(element: Element) -> str:
    tag = element.tag
    return tag[tag.rfind("}") + 1 :]


def parse_declarations(text: str | None) -> tuple[Declarations, Declarations]:
    """The normal and the `!important` declarations of a rule or `style` attribute."""
    normal: Declarations = {}
    important: Declarations = {}
    for declaration in _declarations(text) if text else ():
        name, colon, value = declaration.partition(":")
        if colon:
            name, value = name.strip(), value.strip()
            name = name if name.startswith("--") else name.lower()
            urgent = value.lower().endswith("!important")
            (important if urgent else normal)[name] = value[:-10].strip() if urgent else value
    return normal, important


def _declarations(text: str) -> Iterator[str]:
    """The parts between semicolons. Those in brackets, as in `url(data:image/png;base64,...)`, divide nothing."""
    start = depth = 0
    for found in _divider.finditer(text):
        sign = found[0]
        if sign == ";" and depth == 0:
            yield text[start : found.start()]
            start = found.end()
        elif sign != ";":
            depth = max(0, depth + (1 if sign == "(" else -1))
    yield text[start:]


class Stylesheet:
    def __init__(self, texts: Iterable[str]) -> None:
        # Rules wait under the rarest thing that their subject asks for, so that an element meets few of them.
        self._rules: Mapping[str, list[Rule]] = defaultdict(list)
        self._count = 0
        self._comparisons = 0
        for text in texts:
            for selectors, body in _rules(_without_at_rules(_without_comments(text))):
                if self._count >= MAX_RULES:
                    break
                declared = parse_declarations(body)
                for selector in selectors.split(","):
                    self._add(selector.strip(), declared)

    def _add(self, selector: str, declared: tuple[Declarations, Declarations]) -> None:
        if len(selector) > LONGEST_SELECTOR:
            return
        steps = selector.replace(":root", "svg").replace(">", " > ").split()
        compounds: list[tuple[str, Compound]] = []
        relation = " "
        for step in steps:
            if step == ">":
                relation = ">"
            elif not _compound.fullmatch(step):
                return
            else:
                compounds.append((relation, _parse_compound(step)))
                relation = " "
        if not compounds or self._count >= MAX_RULES:
            return
        self._count += 1
        parts = [compound for _, compound in compounds]
        weight = (
            sum(part.id is not None for part in parts),
            sum(len(part.classes) + len(part.attributes) for part in parts),
            sum(part.tag is not None for part in parts),
            self._count,
        )
        relations = [relation for relation, _ in compounds[1:]]
        rule = Rule(weight, parts[-1], tuple(zip(reversed(relations), reversed(parts[:-1]))), *declared)
        subject = rule.subject
        key = f"#{subject.id}" if subject.id else f".{min(subject.classes)}" if subject.classes else subject.tag or "*"
        self._rules[key].append(rule)

    def __bool__(self) -> bool:
        return self._count > 0

    def declarations(self, element: Element) -> tuple[Declarations, Declarations]:
        """What the rules say of one element, the strongest last word taken."""
        if self._comparisons > MAX_COMPARISONS:
            return {}, {}
        keys = ["*", local_name(element), f"#{element.get('id')}"]
        keys += (f".{name}" for name in element.get("class", "").split())
        found = [rule for key in keys for rule in self._rules.get(key, ()) if self._applies(rule, element)]
        normal: Declarations = {}
        important: Declarations = {}
        for rule in sorted(found, key=lambda rule: rule.weight):
            normal.update(rule.normal)
            important.update(rule.important)
        return normal, important

    def _applies(self, rule: Rule, element: Element) -> bool:
        if not self._matches(rule.subject, element):
            return False
        for relation, compound in rule.ancestors:
            element = element.getparent()
            while relation == " " and element is not None and not self._matches(compound, element):
                element = element.getparent()
            if element is None or not self._matches(compound, element):
                return False
        return True

    def _matches(self, compound: Compound, element: Element) -> bool:
        self._comparisons += 1
        return compound.matches(element)


def _parse_compound(text: str) -> Compound:
    tag = identity = None
    classes, attributes = [], []
    for sign, name, attribute, value in _part.findall(text):
        if attribute:
            attributes.append((attribute, value))
        elif sign == "#":
            identity = name
        elif sign == ".":
            classes.append(name)
        elif name != "*":
            tag = name
    return Compound(tag, identity, frozenset(classes), tuple(attributes))


def _rules(text: str) -> Iterator[tuple[str, str]]:
    """Selectors and declarations of each rule. Only at-rules hold others, so what is before a second "{" is lost."""
    at = 0
    while (end := text.find("}", at)) >= 0:
        start = text.rfind("{", at, end)
        if start >= 0:
            before = max(at, text.rfind("{", at, start) + 1)
            yield text[before:start], text[start + 1 : end]
        at = end + 1


def _without_comments(text: str) -> str:
    """A comment that never ends hides the rest."""
    kept, at = [], 0
    while (start := text.find("/*", at)) >= 0:
        kept.append(text[at:start])
        end = text.find("*/", start + 2)
        at = end + 2 if end >= 0 else len(text)
    return " ".join([*kept, text[at:]])


def _without_at_rules(text: str) -> str:
    """Leaves out `@font-face`, `@media` and their kin with all that they hold: a slide has one size and no motion."""
    kept, at = [], 0
    while (start := text.find("@", at)) >= 0:
        kept.append(text[at:start])
        depth, at = 0, start
        while at < len(text):
            character = text[at]
            at += 1
            depth += (character == "{") - (character == "}")
            if depth == 0 and character in ";}":
                break
    return "".join(kept) + text[at:]
