/** References in a configuration's text: `{env:NAME}` stands for a variable, `{file:path}` for a file's content. */
import { dirname, join, resolve } from "node:path"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import * as Global from "../foundation/environment/Global.ts"
import { InvalidError } from "./ConfigErrorV1.ts"
import { asWritten, fill, type FilledText, type Insertion } from "./FilledText.ts"

/** `path` or `source` names the text in errors; relative files are looked up beside `path` or in `dir`. */
export type Input = {
  readonly text: string
  /** Asked before the environment of the process. */
  readonly env?: Readonly<Record<string, string>>
} & (
  | { readonly type: "path"; readonly path: string }
  | { readonly type: "virtual"; readonly source: string; readonly dir: string }
)

const variable = /\{env:([^}]+)\}/g
const file = /\{file:([^}]+)\}/g

const valueOf = (name: string, env: Input["env"] = {}) =>
  [env, process.env].find((values) => Object.hasOwn(values, name))?.[name] ?? ""

const spanOf = (match: RegExpExecArray) => ({ start: match.index, end: match.index + match[0].length })

const fillVariables = (source: FilledText, env: Input["env"]): FilledText =>
  fill(
    source,
    [...source.text.matchAll(variable)].map((match) => ({ ...spanOf(match), text: valueOf(match[1] ?? "", env) })),
  )

const isCommentedOut = (text: string, { index }: RegExpExecArray) => {
  const before = text.slice(0, index)
  return before
    .slice(before.lastIndexOf("\n") + 1)
    .trimStart()
    .startsWith("//")
}

const locate = (path: string, input: Input) =>
  path.startsWith("~/")
    ? join(Global.Path.home, path.slice(2))
    : resolve(input.type === "path" ? dirname(input.path) : input.dir, path)

const badReference = (reference: string, path: string, input: Input) => (cause: unknown) => {
  const missing = (cause as NodeJS.ErrnoException).code === "ENOENT" ? ` ${path} does not exist` : ""
  throw new InvalidError(
    {
      path: input.type === "path" ? input.path : input.source,
      message: `bad file reference: "${reference}"${missing}`,
    },
    { cause },
  )
}

const readReference = async (match: RegExpExecArray, input: Input): Promise<Insertion> => {
  const path = locate(match[1] ?? "", input)
  const content = await Filesystem.readText(path).catch(badReference(match[0], path, input))
  return { ...spanOf(match), text: JSON.stringify(content.trim()).slice(1, -1) }
}

/** Replaces the references and remembers how the text was written. */
export const fillReferences = async (input: Input): Promise<FilledText> => {
  const source = fillVariables(asWritten(input.text), input.env)
  const references = [...source.text.matchAll(file)].filter((match) => !isCommentedOut(source.text, match))
  const insertions: Array<Insertion> = []
  for (const match of references) insertions.push(await readReference(match, input))
  return fill(source, insertions)
}

/** The text with its references replaced. Variables are inserted as they are, files as the inside of a JSON string. */
export const substitute = async (input: Input): Promise<string> => (await fillReferences(input)).text
