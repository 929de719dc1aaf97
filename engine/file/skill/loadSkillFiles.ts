import { Effect, Option, Schema } from "effect"
import { basename, dirname } from "node:path"
import { parseOption } from "../../config/FrontMatter.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type { Info } from "./SkillV2.ts"

const { Boolean, optionalKey, String, Struct } = Schema

const decode = Schema.decodeUnknownOption(
  Struct({ name: optionalKey(String), description: optionalKey(String), slash: optionalKey(Boolean) }),
)

const skillIn = (directory: string, location: string, text: string): Info | undefined => {
  const document = parseOption(text)
  const head = document && Option.getOrUndefined(decode(document.data))
  if (!document || !head) return undefined
  const name = head.name ?? (dirname(location) === directory ? basename(location, ".md") : "")
  return name ? { ...head, name, location, content: document.content } : undefined
}

/** The skills in a folder: its own markdown files, and every `SKILL.md` further inside. What can't be read is left out. */
export const loadSkillFiles = Effect.fnUntraced(function* (directory: string) {
  const files = yield* FSUtil.Service
  const found = yield* files
    .glob("{*.md,**/SKILL.md}", { cwd: directory, absolute: true, dot: true, symlink: true, include: "file" })
    .pipe(Effect.orElseSucceed(() => []))
  const skills = yield* Effect.forEach(
    found.toSorted(),
    (path) =>
      Effect.map(
        Effect.orElseSucceed(files.readFileStringSafe(path), () => undefined),
        (text) => (text ? skillIn(directory, path, text) : undefined),
      ),
    { concurrency: 16 },
  )
  return skills.filter((skill) => skill !== undefined)
})
