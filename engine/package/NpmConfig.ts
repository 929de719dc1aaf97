/** How the user has set up the package manager: registries, their credentials, proxies. */
import { dirname, join } from "node:path"
import { conceal, isSecretName } from "../foundation/log/secrets.ts"

export type Options = Readonly<Record<string, unknown>>

/** Where a package manager that came with this Node keeps the settings it was built with. */
const builtIn = (platform: NodeJS.Platform) =>
  join(dirname(process.execPath), platform === "win32" ? "node_modules/npm" : "../lib/node_modules/npm")

const read = async (directory: string): Promise<Options> => {
  const { default: Config } = await import("@npmcli/config")
  const { default: definitions } = await import("@npmcli/config/lib/definitions/index.js")
  const { execPath, platform } = process
  const config = new Config({
    ...definitions,
    npmPath: builtIn(platform),
    cwd: directory,
    env: { ...process.env },
    argv: [execPath, execPath],
    execPath,
    platform,
    warn: false,
  })
  await config.load()
  return config.flat
}

const concealCredentials = (options: Options) => {
  for (const [name, value] of Object.entries(options))
    if (typeof value === "string" && (isSecretName(name) || name.endsWith("_auth"))) conceal(value)
}

/** Read afresh each time. Settings that can't be read count as none. */
export const load = async (directory: string): Promise<Options> => {
  const options = await read(directory).catch(() => ({}))
  concealCredentials(options)
  return options
}

/** The base address of the registry, without a slash at its end. */
export const registry = async (directory: string): Promise<string> => {
  const { default: definitions } = await import("@npmcli/config/lib/definitions/index.js")
  const { registry: address } = { ...definitions.defaults, ...(await load(directory)) }
  return String(address).replace(/\/+$/, "")
}
