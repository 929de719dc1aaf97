import { join } from "node:path"
import * as Flock from "../../../foundation/lock/Flock.ts"

type Find = () => Promise<string | undefined>

const underWay = new Map<string, Promise<string | undefined>>()

const underLock = async (name: string, bin: string, find: Find, install: Find) => {
  await using _ = await Flock.acquire(name, { dir: join(bin, ".locks"), timeoutMs: 20 * 60_000 })
  return (await find()) ?? (await install())
}

/** Two installs of one server would write the same files: whoever comes second gets what the first one brings. */
export const installOnce = (name: string, bin: string, find: Find, install: Find): Promise<string | undefined> => {
  const key = join(bin, name)
  const shared = underWay.get(key) ?? underLock(name, bin, find, install).finally(() => underWay.delete(key))
  underWay.set(key, shared)
  return shared
}
