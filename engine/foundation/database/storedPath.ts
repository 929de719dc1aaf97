/**
 * How paths stand in the database: with forward slashes on every platform, so that a row reads the same wherever it was
 * written.
 */
import { Schema } from "effect"

export const AbsolutePath = Schema.String.pipe(Schema.brand("AbsolutePath"))
export type AbsolutePath = typeof AbsolutePath.Type

const forward = (path: string) => path.replaceAll("\\", "/")

/** A drive or a network share. Elsewhere a backslash is a letter like any other. */
const isWindowsPath = (path: string) => /^([a-zA-Z]:|\\)\\/.test(path)

/** The conversions for one platform. */
export const storedPaths = (onWindows: boolean) => ({
  /** The stored form of an absolute path. */
  absolute: (path: string): string => (onWindows || isWindowsPath(path) ? forward(path) : path),
  /** The platform's own form of a stored path. */
  toPlatform: (path: string): string => (onWindows ? path.replaceAll("/", "\\") : path),
  /** The stored form of a relative path. */
  storagePath: (path: string): string => (onWindows ? forward(path) : path),
})

export const { absolute, toPlatform, storagePath } = storedPaths(process.platform === "win32")
