import { posix, win32 } from "node:path"

const decoded = (segment: string): string => {
  try {
    return decodeURIComponent(segment)
  } catch {
    return ""
  }
}

const isSafeSegment = (segment: string): boolean => {
  const name = decoded(segment)
  return !["", ".", ".."].includes(name) && !/[/\\\0]/.test(name)
}

/** Whether a path that somebody else's server names stays below the place to which it is resolved, as a file and as an address. */
export const isSafeRelativePath = (path: string): boolean =>
  !/[\\\0?#]/.test(path) &&
  !URL.canParse(path) &&
  !posix.isAbsolute(path) &&
  !win32.isAbsolute(path) &&
  path.split("/").every(isSafeSegment)

export const isSafeName = (name: string): boolean => !name.includes("/") && isSafeRelativePath(name)
