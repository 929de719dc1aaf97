/**
 * Folders of the user's own that aren't watched: on some systems even a look at them has the user asked whether that is
 * all right.
 */
import { homedir } from "node:os"
import { posix, win32 } from "node:path"

const DARWIN_HOME = [
  ...["Music", "Pictures", "Movies", "Downloads", "Desktop", "Documents", "Public", "Applications", "Library"],
]

const DARWIN_LIBRARY = [
  ...["Application Support/AddressBook", "Calendars", "Mail", "Messages", "Safari", "Cookies"],
  ...["Application Support/com.apple.TCC", "PersonalizationPortrait", "Metadata/CoreSpotlight", "Suggestions"],
]

const DARWIN_ROOT = ["/.DocumentRevisions-V100", "/.Spotlight-V100", "/.Trashes", "/.fseventsd"]

const WIN32_HOME = ["AppData", "Downloads", "Desktop", "Documents", "Pictures", "Music", "Videos", "OneDrive"]

/** The folders of one platform. */
export const protectedFolders = (platform: NodeJS.Platform, home: string) => {
  if (platform === "win32")
    return { names: new Set(WIN32_HOME), paths: WIN32_HOME.map((name) => win32.join(home, name)) }
  if (platform !== "darwin") return { names: new Set<string>(), paths: [] }
  const paths = [
    ...DARWIN_HOME.map((name) => posix.join(home, name)),
    ...DARWIN_LIBRARY.map((name) => posix.join(home, "Library", name)),
    ...DARWIN_ROOT,
  ]
  return { names: new Set(DARWIN_HOME), paths }
}

const here = protectedFolders(process.platform, homedir())

export const paths = (): ReadonlyArray<string> => here.paths

/** Of those that lie directly in the user's home. */
export const names = (): ReadonlySet<string> => here.names
