/** What nobody wants to hear of when it changes: packages, builds, caches, logs. */
import * as Glob from "../../foundation/filesystem/Glob.ts"

const FOLDERS = [
  ...["node_modules", "bower_components", ".pnpm-store", "vendor", ".npm"],
  ...["dist", "build", "out", ".next", "target", "bin", "obj"],
  ...[".git", ".svn", ".hg"],
  ...[".vscode", ".idea"],
  ...[".turbo", ".output", "desktop", ".cache", ".webkit-cache", "__pycache__", ".pytest_cache", "mypy_cache"],
  ...[".history", ".gradle"],
]

const FILES = [
  ...["**/*.swp", "**/*.swo", "**/*.pyc", "**/.DS_Store", "**/Thumbs.db"],
  ...["**/logs/**", "**/tmp/**", "**/temp/**", "**/*.log"],
  ...["**/coverage/**", "**/.nyc_output/**"],
]

/** For watchers. Folders are meant at the top of what is watched. */
export const PATTERNS: ReadonlyArray<string> = [...FILES, ...FOLDERS]

export interface Options {
  /** Globs that win over everything else. */
  readonly whitelist?: ReadonlyArray<string>
  /** Further globs to ignore. */
  readonly extra?: ReadonlyArray<string>
}

const folders: ReadonlySet<string> = new Set(FOLDERS)

const matches = (globs: ReadonlyArray<string>, path: string) => globs.some((glob) => Glob.match(glob, path))

/** Folders count at any depth. */
export const match = (path: string, { whitelist = [], extra = [] }: Options = {}): boolean =>
  !matches(whitelist, path) &&
  (path.split(/[/\\]/).some((name) => folders.has(name)) || matches([...FILES, ...extra], path))
