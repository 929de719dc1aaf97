const STEM_LIMIT = 120

/** Names that Windows keeps for devices, whatever follows behind a dot. */
export const WINDOWS_RESERVED_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

/** The stem and the extension with its dot. A dot at the very beginning opens no extension. */
export const splitFilename = (name: string): readonly [stem: string, extension: string] => {
  const dot = name.lastIndexOf(".")
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""]
}

/** What file systems allow for a name, in bytes. */
export const NAME_LIMIT = 255

/** The name with its stem followed by an ending, shortened where both together would be too long for a file. */
export const withEnding = (name: string, ending: string, limit = NAME_LIMIT): string => {
  const [stem, extension] = splitFilename(name)
  const characters = Array.from(stem)
  const result = () => characters.join("") + ending + extension
  while (characters.length > 1 && Buffer.byteLength(result()) > limit) characters.pop()
  return result()
}

// oxlint-disable-next-line no-control-regex
const unsafeCharacters = /[<>:"/\\|?*\u0000-\u001f]/g
const withSafeCharacters = (part: string) => part.replace(unsafeCharacters, "_").replace(/[ .]+$/, "")

/** A name that every desktop platform accepts, as close to the given one as possible. */
export const sanitizeFilename = (fileName: string): string => {
  const [stem, extension] = splitFilename(fileName).map(withSafeCharacters) as [string, string]
  return withSafeCharacters(Array.from(nameable(stem)).slice(0, STEM_LIMIT).join("")) + extension
}

const nameable = (stem: string) => {
  if (stem === "") return "source-file"
  return WINDOWS_RESERVED_NAME.test(stem) ? `source-${stem}` : stem
}
