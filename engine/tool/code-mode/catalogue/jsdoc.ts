/** What a property's schema says beside its type, as comments. */
import type { JsonSchema } from "../messages.ts"

const asJson = (value: unknown): string | undefined => {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}

export const docTags = (schema: JsonSchema): ReadonlyArray<string> => {
  const { deprecated, default: preset, format, minItems, maxItems } = schema
  const presetText = preset === undefined ? undefined : asJson(preset)
  return [
    ...(deprecated === true ? ["@deprecated"] : []),
    ...(presetText === undefined ? [] : [`@default ${presetText}`]),
    ...(typeof format === "string" ? [`@format ${format}`] : []),
    ...(typeof minItems === "number" ? [`@minItems ${minItems}`] : []),
    ...(typeof maxItems === "number" ? [`@maxItems ${maxItems}`] : []),
  ]
}

const withoutBlankEnds = (lines: ReadonlyArray<string>) => {
  const isText = (line: string) => line !== ""
  return lines.slice(Math.max(lines.findIndex(isText), 0), lines.findLastIndex(isText) + 1)
}

export const jsdoc = (description: string | undefined, tags: ReadonlyArray<string>, pad: string): string => {
  const given = [...(description?.split("\n") ?? []), ...tags]
  const lines = withoutBlankEnds(given.map((line) => line.replaceAll("*/", "* /").trimEnd()))
  if (lines.length === 0) return ""
  if (lines.length === 1) return `${pad}/** ${lines[0]} */\n`
  const body = lines.map((line) => `${pad} *${line && ` ${line}`}\n`)
  return `${pad}/**\n${body.join("")}${pad} */\n`
}
