import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { isRecord } from "../../files/isRecord.ts"
import { replaceFile } from "../../files/replaceFile.ts"
import type { TemplateImport } from "./TemplateImport.ts"

/** What belongs to the sample deck and to none of the decks that will be made with its template. */
export interface ContentPolicy {
  /** Its words, as they stand on the slides and in their notes. */
  readonly blocked: readonly string[]
  /** The files of pictures that aren't repeated. */
  readonly blockedAssets: readonly string[]
}

const FILE = join("analysis", "content-policy.json")
const [FEWEST, MOST] = [4, 2000]

/** Under keys that hold one of these stand the words of the deck. */
const telling = /text|content|note|comment|cell|chart|title|paragraph|label|value/i

export const writeTemplateContentPolicy = (draft: string, manifest: object, { assets }: TemplateImport): void => {
  const policy = {
    schemaVersion: 1,
    blocked: [...new Set(sensitiveTexts(manifest, ""))].toSorted(),
    blockedAssets: assets.all.filter((name) => !assets.common.includes(name)).toSorted(),
  }
  replaceFile(join(draft, FILE), `${JSON.stringify(policy)}\n`)
}

function* sensitiveTexts(value: unknown, path: string): Generator<string> {
  if (typeof value === "string") {
    const text = value.trim()
    if (telling.test(path) && text.length >= FEWEST && text.length <= MOST) yield text
  } else if (typeof value === "object" && value !== null) {
    for (const [key, inner] of Object.entries(value)) {
      if (key !== "textStyle") yield* sensitiveTexts(inner, `${path}.${key}`)
    }
  }
}

export const readContentPolicy = async (draft: string): Promise<ContentPolicy> => {
  const written = await readFile(join(draft, FILE), "utf8").catch((cause: unknown) => {
    throw new Error("Template content policy is missing", { cause })
  })
  const policy = objectIn(written)
  if (!policy) throw new Error("Template content policy is invalid")
  return { blocked: textsIn(policy["blocked"], FEWEST), blockedAssets: textsIn(policy["blockedAssets"], 1) }
}

const objectIn = (text: string): Readonly<Record<string, unknown>> | undefined => {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

const textsIn = (value: unknown, fewest: number): readonly string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === "string" && each.length >= fewest) : []

/** The words of the sample deck in a text, also where the text is written as XML. */
export const blockedWordsIn = ({ blocked }: Pick<ContentPolicy, "blocked">, text: string): readonly string[] => {
  const plain = text.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&quot;", '"').replaceAll("&amp;", "&")
  return blocked.filter((words) => text.includes(words) || plain.includes(words))
}
