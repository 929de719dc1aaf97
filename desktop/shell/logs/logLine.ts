import { inspect, stripVTControlCharacters } from "node:util"

export type LogLevel = "debug" | "info" | "warn" | "error"

export interface LogRecord {
  readonly time: Date
  readonly level: LogLevel
  readonly scope: string
  readonly message: string
  /** Texts continue the message; the fields of an object follow it as `name=value`. */
  readonly extra: readonly unknown[]
}

const margin = "    "

/**
 * A record as people read it: one line that begins with the time, and indented below it whatever has lines of its own,
 * such as an error with its stack. Only records begin at the margin, so no message can pass for another record.
 */
export const logLine = ({ time, level, scope, message, extra }: LogRecord): string => {
  const [title = "", ...rest] = clean([message, ...extra.filter(isText)].join(" ")).split("\n")
  const details = extra.filter((value) => !isText(value) && value !== undefined).flatMap(detailsOf)
  const head = [time.toISOString(), level.padEnd(5), scope.padEnd(8), title, ...details.filter(isShort)].join("  ")
  return `${[head, ...rest.map(indented), ...details.filter(isLong).map(indented)].join("\n")}\n`
}

const isText = (value: unknown) => typeof value === "string"
const isLong = (text: string) => text.includes("\n")
const isShort = (text: string) => !isLong(text)
const indented = (text: string) => margin + text.replaceAll("\n", `\n${margin}`)

const detailsOf = (value: unknown): readonly string[] => {
  if (!isPlainObject(value)) return [readable(value)]
  return Object.entries(value)
    .filter(([, field]) => field !== undefined)
    .map(([name, field]) => [name, readable(field)] as const)
    .map(([name, text]) => (isLong(text) ? `${name}:\n${indented(text)}` : `${name}=${text}`))
}

const isPlainObject = (value: unknown): value is object =>
  typeof value === "object" && value !== null && [Object.prototype, null].includes(Object.getPrototypeOf(value))

/** Never shortens a text: the search for a secret would miss its first half. */
const readable = (value: unknown): string => {
  const text = clean(isText(value) ? value : inspect(value, { depth: 6, breakLength: 200, maxStringLength: Infinity }))
  return isText(value) && isShort(text) && !/^[^\s"=]+$/.test(text) ? `"${text}"` : text
}

/** Colours and other commands to a terminal are noise in a file, and could hide what stands beside them. */
const clean = (text: string) =>
  stripVTControlCharacters(text)
    .replaceAll("\r\n", "\n")
    .replaceAll(/[^\P{Cc}\t\n]/gu, "\u{fffd}")
    .trimEnd()
