import { dirname, isAbsolute } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"

const words = /(?:[^\s"']|"[^"]*"|'[^']*')+/g

const plain = (word: string) => word.replace(/^(["'])(.*)\1$/s, "$2").replace(/[;,|&]+$/, "")

/** Where the absolute paths lie that a command names, as far as they are outside its directory. A hint, no more. */
export const externalCommandDirectories = Effect.fn("BashTool.externalCommandDirectories")(function* (
  files: Pick<FSUtil.Interface, "resolve">,
  command: string,
  cwd: string,
) {
  const named = (command.match(words) ?? []).map(plain).filter(isAbsolute)
  const places = yield* Effect.forEach(new Set(named), (path) =>
    Effect.catchDefect(files.resolve(path), () => Effect.succeed(path)),
  )
  return [...new Set(places.filter((place) => !FSUtil.contains(cwd, place)).map((place) => dirname(place)))]
})
