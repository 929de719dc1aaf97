import type { MakeClient } from "./Client.ts"
import { loadBuiltIn } from "./clientPackages.ts"
import { loadPackage, type Packages } from "./loadPackage.ts"

/** The factory of a client package: its first export that begins with "create". */
export const makerOf = async (name: string, packages: Packages): Promise<MakeClient> => {
  const builtIn = await loadBuiltIn(name)
  if (builtIn) return builtIn
  const module = await loadPackage(name, packages)
  const factory = Object.keys(module)
    .toSorted()
    .find((member) => member.startsWith("create"))
  const make = factory && module[factory]
  if (typeof make !== "function") throw new Error(`Package ${name} has no provider factory export`)
  return make as MakeClient
}
