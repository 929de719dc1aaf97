const documentType = /<!DOCTYPE[^[>]*(?:\[([^]*?)\])?[^>]*>/i
const shortNames = /<!ENTITY\s+([\w.-]+)\s+"([^"&%<]{0,200})"\s*>/g

/**
 * A drawing as the skill pack reads it. Drawing programs begin theirs with a document type, and some declare names there
 * that stand for addresses.
 */
export const withoutDocumentType = (svg: string): string => {
  const declared = documentType.exec(svg)?.[1] ?? ""
  const names = new Map(Array.from(declared.matchAll(shortNames), ([, name = "", value = ""]) => [name, value]))
  return svg.replace(documentType, "").replaceAll(/&([\w.-]+);/g, (all, name: string) => names.get(name) ?? all)
}
