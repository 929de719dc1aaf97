import { existsSync, readFileSync } from "node:fs"
import { dirname, join, relative } from "node:path"

interface Manifest {
  readonly dependencies?: Readonly<Record<string, string>>
  readonly optionalDependencies?: Readonly<Record<string, string>>
  readonly peerDependencies?: Readonly<Record<string, string>>
}

const manifestOf = (folder: string) => JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as Manifest

const namesIn = ({ dependencies, optionalDependencies, peerDependencies }: Manifest) =>
  Object.keys({ ...dependencies, ...optionalDependencies, ...peerDependencies })

/** The packages that some rooms load while they run, and all that these need, as folders below the root. */
export const findPackages = (
  root: string,
  external: Readonly<Record<string, readonly RegExp[]>>,
): readonly string[] => {
  const found = new Set<string>()

  /** Looks where Node will: two rooms may need different versions of the same package. */
  const find = (name: string, folder: string): string | undefined => {
    const place = join(folder, "node_modules", name)
    if (existsSync(join(place, "package.json"))) return place
    return relative(root, folder) === "" ? undefined : find(name, dirname(folder))
  }

  const add = (name: string, folder: string) => {
    const place = find(name, folder)
    // Those for other systems are missing, and so are some that their users needn't have.
    if (!place || found.has(place)) return
    found.add(place)
    for (const needed of namesIn(manifestOf(place))) add(needed, place)
  }

  for (const [room, patterns] of Object.entries(external)) {
    const folder = join(root, room)
    const wanted = namesIn(manifestOf(folder)).filter((name) => patterns.some((pattern) => pattern.test(name)))
    for (const name of wanted) add(name, folder)
  }
  return [...found].map((place) => relative(root, place)).toSorted()
}
