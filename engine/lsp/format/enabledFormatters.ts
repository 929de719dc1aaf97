/** The formatters of a directory, as its configuration wants them. */
import type * as ConfigFormatterV1 from "../../config/document/ConfigFormatterV1.ts"
import { builtInFormatters } from "./builtInFormatters.ts"
import type { Formatter } from "./Formatter.ts"

type Entry = typeof ConfigFormatterV1.Entry.Type

/** These two are one program for whoever switches one of them off. */
const twins = ["ruff", "uv"]

/** Keeps what the entry leaves open as it is for the formatter of this name. */
const withEntry = (name: string, { command, environment, extensions }: Entry): Formatter => {
  const known = builtInFormatters.find((formatter) => formatter.name === name)
  const [program, ...args] = command ?? []
  const own: Formatter["find"] = async () => (program === undefined ? undefined : [program, ...args])
  return {
    name,
    extensions: extensions ?? known?.extensions ?? [],
    environment: { ...known?.environment, ...environment },
    find: command === undefined && known ? known.find : own,
  }
}

export const enabledFormatters = (
  config: typeof ConfigFormatterV1.Info.Type | undefined,
): ReadonlyMap<string, Formatter> => {
  if (!config) return new Map()
  const formatters = new Map(builtInFormatters.map((formatter) => [formatter.name, formatter]))
  if (config === true) return formatters
  const withoutTwins = twins.some((name) => config[name]?.disabled)
  if (withoutTwins) for (const name of twins) formatters.delete(name)
  for (const [name, entry] of Object.entries(config)) {
    if (withoutTwins && twins.includes(name)) continue
    if (entry.disabled) formatters.delete(name)
    else formatters.set(name, withEntry(name, entry))
  }
  return formatters
}
