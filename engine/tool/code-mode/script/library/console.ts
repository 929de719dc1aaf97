/*
 * Turns the arguments of a console call into one text and hands it to the given log function.
 * Ordinary arguments are formatted recursively, with an end set to depth and to cycles. A table is
 * first checked for values that aren't data, then laid out as lines of cells separated by tabs.
 * Formatting is separate from logging: the methods return text, and only the callable made for the
 * program logs it.
 */
import { MAX_CONSOLE_DEPTH } from "../../limits.ts"
import { coerceToString } from "../value/coerce.ts"
import { boundedData, copyIn, copyOut } from "../value/copy.ts"
import { opaqueIn, referenceIn } from "../value/references.ts"
import {
  type Args,
  Callable,
  type Data,
  isData,
  Namespace,
  Reference,
  SandboxMap,
  SandboxSet,
  SandboxValue,
  ScriptPromise,
  type Value,
} from "../value/Value.ts"
import { unavailable } from "./members.ts"

const REFERENCE = "[RivuZidi reference]"

/**
 * The order counts: collections are tested before Reference, so that one which is also a reference
 * still shows its contents, and references before the general case, which would list their fields.
 * A map from "a" to 1 becomes `Map(1) [["a",1]]`.
 */
const formatParts = (value: Extract<Value, object>, format: (part: Value) => string): string => {
  if (value instanceof SandboxMap)
    return `Map(${value.host.size}) ${format(Array.from(value.host, ([key, item]): Value => [key, item]))}`
  if (value instanceof SandboxSet) return `Set(${value.host.size}) ${format([...value.host])}`
  if (value instanceof Reference) return REFERENCE
  if (Array.isArray(value)) return `[${Array.from(value, format).join(",")}]`
  return `{${Object.entries(value)
    .map(([key, item]) => `${JSON.stringify(key)}:${format(item)}`)
    .join(",")}}`
}

const hasTextForm = (value: Value) =>
  value instanceof SandboxValue && !(value instanceof SandboxMap) && !(value instanceof SandboxSet)

/** `around` holds the values in which this one lies: a collection may hold itself. */
const formatConsoleValue = (value: Value, around: ReadonlyArray<Value> = []): string => {
  // Undefined within a structure shows as null. As an argument by itself it is handled earlier and
  // keeps its name.
  if (value === null || value === undefined) return "null"
  if (typeof value === "string") return JSON.stringify(value)
  if (typeof value !== "object") return String(value)
  if (value instanceof ScriptPromise) return "[Promise (await it to get its value)]"
  if (hasTextForm(value)) return coerceToString(value)
  // `around` is empty for the outermost value, so a value is still shown when exactly
  // MAX_CONSOLE_DEPTH others lie around it.
  if (around.length > MAX_CONSOLE_DEPTH) return "..."
  // Only the values around this one are compared, so an object that appears twice side by side is
  // written out both times.
  if (around.includes(value)) return "[Circular]"
  // The arrow takes the part alone. Passed directly, this function would get the index from
  // Array.from as its `around`.
  return formatParts(value, (part) => formatConsoleValue(part, [...around, value]))
}

const formatConsoleArgument = (value: Value): string => {
  if (value === undefined) return "undefined"
  // Text is quoted only inside a structure: logging "a" and ["a"] gives `a ["a"]`.
  return typeof value === "string" ? value : formatConsoleValue(value)
}

const consoleTableColumns = (columns: Value): ReadonlyArray<string> | undefined => {
  // Columns that hold a reference are ignored rather than refused, and the table falls back to the
  // keys of its rows.
  if (columns === undefined || referenceIn(columns, () => true)) return undefined
  const given = copyOut(copyIn(columns, "console.table columns"), true)
  return Array.isArray(given) ? given.map(String) : undefined
}

/**
 * A value that is neither a list nor data becomes a single row with the index 0.
 */
const consoleTableRows = (value: Value): ReadonlyArray<readonly [index: string, item: Value]> => {
  if (Array.isArray(value)) return Array.from(value, (item, index) => [String(index), item])
  return isData(value) ? Object.entries(value) : [["0", value]]
}

const consoleTableValues = (item: Value): Readonly<Data> => (isData(item) ? item : { Value: item })

const formatConsoleTableCell = (value: Value) => (value === undefined ? "" : formatConsoleArgument(value))

const formatConsoleTable = ([value, columns]: Args): string => {
  if (value === undefined) return "undefined"
  // Has to come before the bounds check, so that such a value gives a placeholder line.
  if (opaqueIn(value)) return REFERENCE
  boundedData(value, "console.table argument")
  const rows = consoleTableRows(value).map(([index, item]) => ({ index, values: consoleTableValues(item) }))
  // Without given columns, these are the keys of all rows in the order they are first met. Rows
  // with a = 1 and b = 2 give the columns a and b, each row with one empty cell.
  const keys = consoleTableColumns(columns) ?? [...new Set(rows.flatMap(({ values }) => Object.keys(values)))]
  // Own keys only, or a column called "toString" would show an inherited function.
  const cellOf = (values: Readonly<Data>, key: string) =>
    formatConsoleTableCell(Object.hasOwn(values, key) ? values[key] : undefined)
  return [["(index)", ...keys], ...rows.map(({ index, values }) => [index, ...keys.map((key) => cellOf(values, key))])]
    .map((cells) => cells.join("\t"))
    .join("\n")
}

const formatAll = (args: Args) => args.map(formatConsoleArgument).join(" ")

const consoleMethods: Readonly<Record<string, (args: Args) => string>> = {
  log: formatAll,
  info: formatAll,
  warn: (args) => `[warn] ${formatAll(args)}`,
  error: (args) => `[error] ${formatAll(args)}`,
  debug: (args) => `[debug] ${formatAll(args)}`,
  // Shows the first argument and ignores the others.
  dir: ([value]) => formatConsoleArgument(value),
  table: formatConsoleTable,
}

export const consoleNamespace = (log: (line: string) => void): Namespace =>
  new Namespace("console", (name) => {
    // The own-key test keeps names such as "constructor" from finding something inherited.
    const format = Object.hasOwn(consoleMethods, name) ? consoleMethods[name] : undefined
    return new Callable((args) => {
      // An unknown method fails when it is called, not when it is read.
      if (!format) throw unavailable(`console.${name}`)
      log(format(args))
      return undefined
    })
  })
