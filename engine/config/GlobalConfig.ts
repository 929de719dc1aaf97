/** The configuration of the user, the same for every directory. */
import { Effect } from "effect"
import * as Toml from "effect/encoding/Toml"
import { dirname, join } from "node:path"
import { readIfPresent, replaceFile } from "../foundation/filesystem/replaceFile.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Global from "../foundation/environment/Global.ts"
import { settingsFiles } from "../foundation/environment/settingsFiles.ts"
import { loadFile, normalizeLoadedConfig, type Variables } from "./ConfigLayer.ts"
import * as ConfigParse from "./ConfigParse.ts"
import * as ConfigV1 from "./document/ConfigV1.ts"
import { lockFile } from "./lockFile.ts"
import { mergeConfig } from "./mergeConfig.ts"
import { schemaAddress } from "./schemaAddress.ts"

/** The file that changes go to: the existing one that wins over the others, else a new `tessaret.jsonc`. */
export const globalConfigFile = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const paths = settingsFiles((yield* Global.Service).config)
  const existing = yield* Effect.filter(paths, fs.existsSafe)
  return existing.at(-1) ?? paths.at(-1)!
})

const toJson = (value: unknown) => JSON.stringify(value, null, 2)

/** Gives the user a file to begin with, unless somebody else already says what the engine should do. */
const createFirstFile = Effect.gen(function* () {
  if (Flag.TESSARET_CONFIG || Flag.TESSARET_CONFIG_DIR || Flag.TESSARET_CONFIG_CONTENT) return
  const fs = yield* FSUtil.Service
  const path = yield* globalConfigFile
  if (yield* fs.existsSafe(path)) return
  yield* fs.ensureDir(dirname(path))
  // Another engine may have written settings to it since.
  yield* fs.writeFileString(path, toJson({ $schema: schemaAddress }), { flag: "wx" })
})

const fromLegacy = ({ provider, model, ...others }: Readonly<Record<string, unknown>>) => ({
  ...(provider && model ? { model: `${provider}/${model}` } : {}),
  $schema: schemaAddress,
  ...others,
})

/**
 * The first versions kept their settings in a TOML file. They move to `config.json`, which is written without the values
 * of its references: these may be secrets.
 */
const convertLegacyFile = Effect.fnUntraced(function* (config: ConfigV1.Info) {
  const fs = yield* FSUtil.Service
  const directory = (yield* Global.Service).config
  const legacy = join(directory, "config")
  const settings = fromLegacy(yield* Effect.fromResult(Toml.parse(yield* fs.readFileString(legacy))))
  const target = join(directory, "config.json")
  const present = ConfigParse.jsonc((yield* readIfPresent(target)) || "{}", target) as object
  const checked = ConfigParse.schema(ConfigV1.Info, normalizeLoadedConfig(settings), legacy)
  yield* replaceFile(target, toJson(mergeConfig(present, settings)))
  yield* fs.remove(legacy)
  return mergeConfig(config, checked)
})

export const loadGlobal = Effect.fnUntraced(function* (env?: Variables) {
  const fs = yield* FSUtil.Service
  const directory = (yield* Global.Service).config
  yield* Effect.ignore(createFirstFile)
  const layers = yield* Effect.forEach(settingsFiles(directory), (path) => loadFile(path, env))
  const config = layers.reduce(mergeConfig)
  if (!(yield* fs.isFile(join(directory, "config")))) return config
  return yield* convertLegacyFile(config).pipe(
    lockFile(join(directory, "config.json")),
    Effect.catchCause(() => Effect.succeed(config)),
  )
})
