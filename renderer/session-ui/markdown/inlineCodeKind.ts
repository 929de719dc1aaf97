import { pathExtensions, pathFileNamePrefixes, pathFileNames } from "./pathNames.ts"

export type InlineCodeKind = "url" | "path"

export const hasPathExtension = (text: string): boolean => {
  const name = text.toLowerCase()
  return name.includes(".") && (name.endsWith(".d.ts") || pathExtensions.has(name.slice(name.lastIndexOf(".") + 1)))
}

export const hasPathFileName = (text: string): boolean => {
  const name = text.toLowerCase()
  return pathFileNames.has(name) || (name.includes(".") && pathFileNamePrefixes.has(name.slice(0, name.indexOf("."))))
}

/** Such as "/help", which is how commands are written. */
const isCommand = (text: string) => text === "/" || /^\/[a-z][a-z\d-]*$/i.test(text)

/** What a word in backquotes is, as far as its letters tell. */
export const inlineCodeKind = (text: string): InlineCodeKind | undefined => {
  if (/^https?:\/\//i.test(text)) return "url"
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text) || isCommand(text)) return undefined
  if (/[\s()[\]{}*+=<>|&^"';]/.test(text)) return undefined
  return /[/\\]/.test(text) || hasPathExtension(text) || hasPathFileName(text) ? "path" : undefined
}
