/**
 * The same pattern from the folder on that is searched. Models know files by their whole paths, and write patterns in the same
 * way, on Windows with its own separators.
 */
export const patternIn = (folder: string, written: string, platform: string = process.platform): string => {
  if (platform !== "win32") return written.startsWith(`${folder}/`) ? written.slice(folder.length) : written
  const pattern = written.replaceAll("\\", "/")
  const beginning = `${folder.replaceAll("\\", "/")}/`.toLowerCase()
  return pattern.toLowerCase().startsWith(beginning) ? pattern.slice(folder.length) : pattern
}
