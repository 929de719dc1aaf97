import type * as z from "zod"

const placeOf = (issue: z.core.$ZodIssue) => {
  const path = issue.path.join(".")
  if (issue.code === "custom") return `${path}: ${issue.message}`
  return issue.code === "unrecognized_keys" ? [...issue.path, issue.keys].join(".") : path
}

/**
 * What a record finds wrong with a value: the place of each issue, and for the rules across fields also their message.
 * An accepted value has none.
 */
export const issuesOf = (schema: z.ZodType, value: unknown): string[] =>
  schema.safeParse(value).error?.issues.map(placeOf) ?? []

/** A copy of a record with some places changed, each named by its path ("template.key"). `undefined` removes a field. */
export const changed = <Value extends object>(record: Value, changes: Record<string, unknown>): Value => {
  const copy = structuredClone(record)
  for (const [path, value] of Object.entries(changes)) change(copy, path.split("."), value)
  return copy
}

const change = (record: object, [field = "", ...rest]: readonly string[], value: unknown): void => {
  if (rest.length > 0) return change(Reflect.get(record, field) as object, rest, value)
  if (value === undefined) Reflect.deleteProperty(record, field)
  else Reflect.set(record, field, value)
}
