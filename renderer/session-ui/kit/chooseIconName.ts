import { ICON_MAPS } from "./fileIconMaps.ts"

export type FileKind = "file" | "directory"

const { fileNames, fileExtensions, folderNames, defaults } = ICON_MAPS

const basenameOf = (path: string) =>
  path
    .split(/[/\\]/)
    .filter((piece) => piece !== "")
    .at(-1) ?? ""

const folderNameVariants = (name: string) => [name, `.${name}`, `_${name}`, `__${name}__`]

/** The whole name and what stands behind each of its dots, the longest first: "d.ts" says more than "ts". */
export const dottedSuffixesDesc = (name: string): readonly string[] => {
  const lower = name.toLowerCase()
  const dots = [...lower].flatMap((sign, index) => (sign === "." && index < lower.length - 1 ? [index] : []))
  return [lower, ...dots.map((dot) => lower.slice(dot + 1))]
}

/** The icon of the same folder when it is open. */
export const toOpenVariant = (icon: string): string => {
  if (!icon.startsWith("Folder")) return icon
  if (icon.endsWith("_light")) return icon.replace(/_light$/, "Open_light")
  return icon.endsWith("Open") ? icon : `${icon}Open`
}

const firstIn = (icons: ReadonlyMap<string, string>, keys: readonly string[]) =>
  keys.map((key) => icons.get(key)).find((icon) => icon !== undefined)

const folderIcon = (name: string, expanded: boolean) => {
  const icon = firstIn(folderNames, folderNameVariants(name))
  if (!icon) return expanded ? defaults.folderOpen : defaults.folder
  return expanded ? toOpenVariant(icon) : icon
}

/** Decides by the last piece of the path alone. */
export const chooseIconName = (path: string, type: FileKind, expanded = false): string => {
  const name = basenameOf(path).toLowerCase()
  if (type === "directory") return folderIcon(name, expanded)
  return fileNames.get(name) ?? firstIn(fileExtensions, dottedSuffixesDesc(name)) ?? defaults.file
}
