"""New speaker notes for a slide that has some, or has none yet."""
from collections.abc import Mapping

from lxml import etree

from ..pptx.notes import MASTER_TYPE, NOTES_TYPE, notes_master_xml, notes_xml
from ..reading.deck import Deck, Slide
from ..safe_xml import as_utf8
from .deck_file import DeckFile, parts_of, written_xml
from .form import in_form, kind_of, relations_namespace
from .markup import Markup, edited
from .text_edit import typed_anew


def edit_notes(source: Deck, slide: Slide, target: DeckFile, text: str, names: Mapping[str, str]) -> None:
    sheet = slide.notes_sheet
    if bodies := slide.notes_bodies:
        data = as_utf8(source.package.read(sheet.part))
        edit = typed_anew(Markup(data, sheet.root), bodies[0], text)
        target.write(names.get(sheet.part, sheet.part), edited(data, [edit]))
    elif text.strip() and not sheet:
        part = names.get(slide.part, slide.part)
        notes = target.add("ppt/notesSlides/notesSlide1.xml", in_form(source, notes_xml(text)), NOTES_TYPE)
        target.relate(notes, kind_of(source, "notesMaster"), _notes_master(source, target))
        target.relate(notes, kind_of(source, "slide"), part)
        target.relate(part, kind_of(source, "notesSlide"), notes)


def _notes_master(source: Deck, target: DeckFile) -> str:
    """The deck's own, or a new one with the theme of its slides."""
    found = next(parts_of(target.relations(source.part), "notesMaster"), None)
    if found:
        return found
    theme = next(parts_of(target.relations(source.masters[0].part), "theme"))
    master = target.add("ppt/notesMasters/notesMaster1.xml", in_form(source, notes_master_xml()), MASTER_TYPE)
    target.relate(master, kind_of(source, "theme"), target.copy(theme)[theme])
    key = target.relate(source.part, kind_of(source, "notesMaster"), master)
    presentation = target.xml(source.part)
    namespace = etree.QName(presentation).namespace
    listed = etree.Element(f"{{{namespace}}}notesMasterIdLst")
    etree.SubElement(listed, f"{{{namespace}}}notesMasterId", {f"{{{relations_namespace(source)}}}id": key})
    presentation.find("{*}sldMasterIdLst").addnext(listed)
    target.write(source.part, written_xml(presentation))
    return master
