import { readFile } from "node:fs/promises"

/** How the directory of a ZIP archive marks its entries and its end. */
const ENTRY = Buffer.from("PK\x01\x02", "latin1")
const END = Buffer.from("PK\x05\x06", "latin1")
const ENTRY_SIZE = 46

const REQUIRED_PARTS = ["[Content_Types].xml", "ppt/presentation.xml"]

/** An independent look into a deck: counts the slides in its directory without unpacking anything. */
export const inspectPptx = async (file: string): Promise<{ readonly slideCount: number }> => {
  const archive = await readFile(file)
  if (!archive.includes(END)) throw new Error("PPTX end-of-central-directory is missing")
  const names = [...entryNames(archive)]
  if (!REQUIRED_PARTS.every((part) => names.includes(part))) throw new Error("PPTX required OOXML parts are missing")
  return { slideCount: names.filter((name) => /^ppt\/slides\/slide\d+\.xml$/.test(name)).length }
}

function* entryNames(archive: Buffer) {
  let entry = archive.indexOf(ENTRY)
  while (entry >= 0 && entry + ENTRY_SIZE <= archive.length) {
    const name = entry + ENTRY_SIZE
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((offset) => archive.readUInt16LE(entry + offset))
    const nameEnd = name + (nameLength ?? 0)
    yield archive.toString("utf8", name, nameEnd)
    entry = archive.indexOf(ENTRY, nameEnd + (extraLength ?? 0) + (commentLength ?? 0))
  }
}
