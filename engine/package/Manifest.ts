/** What the installer reads in `package.json` and its lock file. Anything may be missing or of another shape. */
import { Predicate } from "effect"

const member = (value: unknown, name: string): unknown =>
  Predicate.isObject(value) ? (value as Readonly<Record<string, unknown>>)[name] : undefined

const kinds = ["dependencies", "devDependencies", "peerDependencies", "optionalDependencies"]

export const dependencyNames = (manifest: unknown): ReadonlyArray<string> =>
  kinds.flatMap((kind) => Object.keys(member(manifest, kind) ?? {}))

/** The names that the lock file knows for the directory itself. */
export const lockedNames = (lock: unknown): ReadonlyArray<string> =>
  dependencyNames(member(member(lock, "packages"), ""))

const unscoped = (name: string) => name.slice(name.lastIndexOf("/") + 1)

/** The one that bears the package's name, else the first. */
const mainExecutable = (pkg: string, manifest: unknown): string | undefined => {
  const bin = member(manifest, "bin")
  if (typeof bin === "string") return unscoped(pkg)
  const names = Object.keys(bin ?? {})
  return names.includes(unscoped(pkg)) ? unscoped(pkg) : names[0]
}

/** Picks among the executables of a package and of everything that it needs. */
export const chooseExecutable = (
  pkg: string,
  { names, manifest, wanted }: { names: ReadonlyArray<string>; manifest: unknown; wanted?: string | undefined },
): string | undefined => {
  if (wanted !== undefined) return names.find((name) => name === wanted)
  return names.length > 1 ? (mainExecutable(pkg, manifest) ?? names[0]) : names[0]
}
