import { isAbsolute } from "node:path"
import { pathToFileURL } from "node:url"
import { isRecord } from "../../files/isRecord.ts"

/** How the engine's process learns of its model and its plugins: two variables with JSON in them. */
export interface AgentEnvironment {
  readonly TESSARET_CONFIG_CONTENT?: string
  readonly TESSARET_AUTH_CONTENT?: string
}

/** The user's settings, or else what the application itself was started with. */
export const resolveVanteloAgentEnvironment = (
  configured: AgentEnvironment | undefined,
  ambient: Readonly<Record<string, string | undefined>> = process.env,
): AgentEnvironment | undefined => {
  if (configured) return configured
  const { TESSARET_CONFIG_CONTENT: config, TESSARET_AUTH_CONTENT: auth } = ambient
  if (!config && !auth) return undefined
  return { ...(config && { TESSARET_CONFIG_CONTENT: config }), ...(auth && { TESSARET_AUTH_CONTENT: auth }) }
}

/** Where the product keeps what its tools need. All are absolute paths. */
export interface PluginOptions {
  readonly manifestPath: string
  readonly userDataRoot: string
  readonly bundledRoot: string
  readonly pythonExecutable: string
  readonly databasePath: string
}

export interface ServerPluginOptions extends PluginOptions {
  readonly pluginBundlePath: string
  /** The folder that holds the skill pack's own. */
  readonly skillParentPath: string
}

/** Adds the product's plugin and skill to the configuration that the engine gets. */
export const withVanteloServerPlugin = (
  environment: Readonly<Record<string, string>>,
  options: ServerPluginOptions,
): Record<string, string> => {
  for (const [name, path] of Object.entries(options)) {
    if (!isAbsolute(path as string)) throw new Error(`${name} must be absolute`)
  }
  const { pluginBundlePath, skillParentPath, ...pluginOptions } = options
  const document: unknown = JSON.parse(environment["TESSARET_CONFIG_CONTENT"] || "{}")
  if (!isRecord(document)) throw new Error("Tessaret configuration must be an object")
  const { plugin = [], skills = {} } = document
  if (!Array.isArray(plugin)) throw new Error("Tessaret plugins must be an array")
  if (!isRecord(skills)) throw new Error("Tessaret skills configuration must be an object")
  const paths = skills["paths"] ?? []
  if (!isTexts(paths)) throw new Error("Tessaret skill paths must be an array of strings")
  const extended = {
    ...document,
    plugin: [...plugin, [pathToFileURL(pluginBundlePath).href, pluginOptions]],
    skills: { ...skills, paths: [...new Set([...paths, skillParentPath])] },
  }
  return { ...environment, TESSARET_CONFIG_CONTENT: JSON.stringify(extended) }
}

const isTexts = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every((each) => typeof each === "string")
