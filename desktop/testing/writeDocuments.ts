/** Small documents of every kind that decks are made from, as other programs write them. */
import { execFileSync } from "node:child_process"
import { join } from "node:path"
import { pythonExecutable } from "../runtime/testing/pythonExecutable.ts"

const writer = `
import json, sys
from pathlib import Path
from tests.foreign_deck import foreign_deck, shape
from tests.office_file import paragraph, row, text, word, workbook
from tests.pdf_file import PdfFile, line

folder, facts = Path(sys.argv[1]), json.loads(sys.argv[2])

def pdf(fact, password=None):
    file = PdfFile()
    for page in range(1, 4):
        file.page(line(50, 700, f"Chapter {page} tells how the year went.", 20), line(50, 600, fact if page == 3 else "All is well."))
    return file.write(password)

def rows(fact):
    return row(text("Region"), text("Result")) + row(text("North"), text("Stable")) + row(text("South"), text(fact))

written = {
    "report.pdf": lambda fact: pdf(fact),
    "locked.pdf": lambda fact: pdf(fact, "sesame"),
    "notes.docx": lambda fact: word(paragraph("The meeting was short.") + paragraph(fact)),
    "old deck.pptx": lambda fact: foreign_deck(shape(2, "Last year", holder='type="title"'), shape(2, fact)),
    "figures.xlsx": lambda fact: workbook({"Regions": rows(fact)}),
    "plan.md": lambda fact: f"# Plan\\n\\nWe begin in spring.\\n\\n{fact}\\n".encode(),
}
for name, fact in facts.items():
    (folder / name).write_bytes(written[name](fact))
`

export type DocumentName = "report.pdf" | "locked.pdf" | "notes.docx" | "old deck.pptx" | "figures.xlsx" | "plan.md"

/** Each ends with the sentence that is given for it. Answers their paths. */
export const writeDocuments = (
  folder: string,
  facts: Readonly<Partial<Record<DocumentName, string>>>,
): readonly string[] => {
  const cwd = join(import.meta.dirname, "../../runtime")
  execFileSync(pythonExecutable, ["-B", "-c", writer, folder, JSON.stringify(facts)], { cwd })
  return Object.keys(facts).map((name) => join(folder, name))
}
