"""What a slide is for."""
import re

from ..reading.deck import Slide

CONTENTS = re.compile(r"\s*(agenda|(table of )?contents|overview|outline|inhalt|agenda|目录|目錄|目次|议程|議程|大纲)\s*", re.I)
FAREWELL = re.compile(r"thank|questions|q\s*&\s*a|contact|谢谢|感谢|謝謝|感謝|致谢|联系|ご清聴|감사", re.I)
FEW_TEXTS = 3


def page_type(slide: Slide, count: int) -> str:
    """One of "cover", "toc", "chapter", "content" and "ending"."""
    texts = [thing.text.text for thing in slide.objects if thing.text and thing.text.text.strip()]
    is_sparse = len(texts) <= FEW_TEXTS and all(thing.kind in ("shape", "line", "picture") for thing in slide.objects)
    layout = slide.above.root.get("type", "") if slide.above else ""
    if slide.number == 1:
        return "cover"
    if CONTENTS.fullmatch(slide.title or next(iter(texts), "")):
        return "toc"
    if slide.number == count and is_sparse and any(map(FAREWELL.search, texts)):
        return "ending"
    return "chapter" if is_sparse and layout in ("secHead", "title") else "content"
