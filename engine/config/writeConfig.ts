/** Changes to configuration files that leave what they don't concern alone. */
import { Effect, Struct } from "effect"
import { readIfPresent, replaceFile } from "../foundation/replaceFile.ts"
import { normalizeLoadedConfig } from "./ConfigLayer.ts"
import * as ConfigParse from "./ConfigParse.ts"
import * as ConfigV1 from "./document/ConfigV1.ts"
import type { MergedConfig } from "./MergedConfig.ts"
import { mergeConfig } from "./mergeConfig.ts"
import { patchJsonc } from "./patchJsonc.ts"

/** A patch may remove a key by giving it no value. */
export type Patch = { readonly [K in keyof MergedConfig]?: MergedConfig[K] | undefined }

export const writable = (config: Patch): Patch => Struct.omit(config, ["plugin_origins"])

/** An empty shell means none: the key goes away. */
export const writableGlobal = (config: Patch): Patch => ({
  ...writable(config),
  ...(config.shell === "" && { shell: undefined }),
})

interface Written {
  readonly text: string
  readonly info: ConfigV1.Info
}

const check = (text: string, path: string) =>
  ConfigParse.schema(ConfigV1.Info, normalizeLoadedConfig(ConfigParse.jsonc(text, path)), path)

const patchedJsonc = (text: string, patch: Patch, path: string): Written => {
  const patched = patchJsonc(text, patch)
  return { text: patched, info: check(patched, path) }
}

const patchedJson = (text: string, patch: Patch, path: string): Written => {
  const info = mergeConfig(check(text, path), patch)
  return { text: JSON.stringify(info, null, 2), info }
}

/**
 * Lays a patch over a configuration file, comments and references kept. A file that can't be read as a configuration,
 * before the patch or with it, fails with what is wrong and stays as it is.
 */
export const patchFile = Effect.fnUntraced(function* (path: string, patch: Patch) {
  const before = (yield* readIfPresent(path)) || "{}"
  const { text, info } = (path.endsWith(".jsonc") ? patchedJsonc : patchedJson)(before, patch, path)
  const changed = text !== before
  if (changed) yield* replaceFile(path, text)
  return { info, changed }
}, Effect.orDie)
