/*
 * Wraps host dates as script values and looks up their members. Construction turns the arguments
 * into one host Date held by a SandboxDate, and dateMember finds a method in a table whose
 * functions read that date and never set it. An invalid time doesn't fail at construction: it
 * stays in the value as NaN until a method such as toISOString refuses it.
 */
import { coerceToNumber, coerceToString } from "../value/coerce.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { type Args, type Members, SandboxDate, type Value } from "../value/Value.ts"
import { type Methods, methodOf } from "./members.ts"

type Parts = [year: number, month: number, ...others: Array<number>]

/**
 * A date is copied by its time, so the new value has a host Date of its own. Null and booleans
 * give an invalid date, where the language would convert them.
 */
const given = (value: Value): Date => {
  if (value instanceof SandboxDate) return new Date(value.host)
  return new Date(typeof value === "number" || typeof value === "string" ? value : NaN)
}

export const constructDate = (args: Args): SandboxDate => {
  if (args.length === 0) return new SandboxDate(new Date())
  // Several arguments are local calendar fields with months from 0: (2024, 0, 31) is 31 January.
  return new SandboxDate(args.length === 1 ? given(args[0]) : new Date(...(args.map(coerceToNumber) as Parts)))
}

export const dateStatics: Members = {
  now: () => Date.now(),
  parse: ([text]) => Date.parse(coerceToString(text)),
  UTC: (args) => Date.UTC(...(args.map(coerceToNumber) as Parts)),
}

const parts = ["FullYear", "Month", "Date", "Day", "Hours", "Minutes", "Seconds", "Milliseconds"] as const

const getters = parts.flatMap((part) => [`get${part}`, `getUTC${part}`] as const)

const toISOString = ({ host }: SandboxDate): string => {
  if (Number.isNaN(host.getTime())) throw new InterpreterRuntimeError("Invalid time value.")
  return host.toISOString()
}

/** Nothing changes a date. */
const methods: Methods<SandboxDate> = {
  ...Object.fromEntries(getters.map((name) => [name, ({ host }: SandboxDate) => host[name]()])),
  getTime: ({ host }) => host.getTime(),
  valueOf: ({ host }: SandboxDate) => host.getTime(),
  getTimezoneOffset: ({ host }) => host.getTimezoneOffset(),
  toISOString,
  toJSON: ({ host }) => host.toJSON(),
  toString: (date: SandboxDate) => coerceToString(date),
}

export const dateMember = (date: SandboxDate, key: string | number): Value => methodOf(methods, date, key)
