/** Brings the plugins that a configuration names into the process: finds or installs, checks and loads each. */
import type { PluginOrigin } from "../config/ConfigPlugin.ts"
import { InstallationVersion } from "../foundation/environment/InstallationVersion.ts"
import { loadModule, type Module } from "./loadModule.ts"
import { isDeprecatedPlugin, type Options, pluginOptions, pluginSpecifier } from "../package/PluginSpecifier.ts"
import { resolvePluginTarget } from "../package/PluginTarget.ts"
import { checkPluginCompatibility, createPluginEntry, type Kind, type PluginEntry } from "./PluginPackage.ts"

export interface Plan {
  readonly spec: string
  readonly options: Options | undefined
  readonly deprecated: boolean
}

/** A plugin that is known to have an entry. */
export interface Row extends Plan, PluginEntry {
  readonly entry: string
}

export interface Loaded extends Row {
  readonly mod: Module
}

/** Where a plugin can fail: finding or installing it, reading its manifest, its range of engines, its module. */
export type Stage = "install" | "entry" | "compatibility" | "load"

export interface Failed {
  readonly outcome: "failed"
  readonly stage: Stage
  readonly error: unknown
  /** Known from the stage "load" on. */
  readonly row?: Row
}

/** The plugin has no entry of that kind, which is no failure. */
export interface Missing extends Plan, PluginEntry {
  readonly outcome: "missing"
  readonly message: string
}

export interface Candidate extends PluginOrigin {
  readonly plan: Plan
}

export interface Report {
  readonly start?: (candidate: Candidate) => void
  readonly missing?: (candidate: Candidate, message: string) => void
  readonly error?: (candidate: Candidate, stage: Stage, error: unknown, row?: Row) => void
}

const planOf = ({ spec: plugin }: PluginOrigin): Plan => {
  const spec = pluginSpecifier(plugin)
  return { spec, options: pluginOptions(plugin), deprecated: isDeprecatedPlugin(spec) }
}

export const resolve = async (
  plan: Plan,
  kind: Kind,
): Promise<{ readonly outcome: "resolved"; readonly row: Row } | Missing | Failed> => {
  const { spec } = plan
  let stage: Stage = "install"
  try {
    const target = await resolvePluginTarget(spec)
    if (!target) throw new Error(`Plugin ${spec} target is empty`)
    stage = "entry"
    const found = await createPluginEntry(spec, target, kind)
    const { entry } = found
    const message = `Plugin ${spec} does not expose a ${kind} entrypoint`
    if (!entry) return { outcome: "missing", message, ...plan, ...found }
    stage = "compatibility"
    if (found.source === "npm") await checkPluginCompatibility(target, InstallationVersion, found.pkg)
    return { outcome: "resolved", row: { ...plan, ...found, entry } }
  } catch (error) {
    return { outcome: "failed", stage, error }
  }
}

export const load = async (row: Row): Promise<{ readonly outcome: "loaded"; readonly row: Loaded } | Failed> => {
  try {
    const mod = await loadModule(row.entry)
    if (!mod) throw new Error(`Plugin ${row.spec} module is empty`)
    return { outcome: "loaded", row: { ...row, mod } }
  } catch (error) {
    return { outcome: "failed", stage: "load", error, row }
  }
}

const attempt = async (candidate: Candidate, kind: Kind, report: Report): Promise<Loaded | undefined> => {
  if (candidate.plan.deprecated) return undefined
  report.start?.(candidate)
  const resolved = await resolve(candidate.plan, kind)
  const result = resolved.outcome === "resolved" ? await load(resolved.row) : resolved
  if (result.outcome === "loaded") return result.row
  if (result.outcome === "missing") report.missing?.(candidate, result.message)
  else report.error?.(candidate, result.stage, result.error, result.row)
  return undefined
}

/** Works on all of them at once. Gives those that could be loaded, in the order of the origins. */
export const loadExternal = async (
  items: ReadonlyArray<PluginOrigin>,
  kind: Kind,
  report: Report = {},
): Promise<ReadonlyArray<Loaded>> => {
  const candidates = items.map((origin) => ({ ...origin, plan: planOf(origin) }))
  const loaded = await Promise.all(candidates.map((candidate) => attempt(candidate, kind, report)))
  return loaded.filter((row) => row !== undefined)
}
