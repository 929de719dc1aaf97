import { isAbsolute, resolve } from "node:path"

/** The path in its plain form. `name` begins the message of the failure. */
export const requireAbsolute = (name: string, path: string): string => {
  if (!isAbsolute(path)) throw new Error(`${name} must be absolute`)
  return resolve(path)
}
