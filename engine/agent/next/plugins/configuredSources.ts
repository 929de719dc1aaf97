/** The references and skills that the configuration names. */
import { Effect } from "effect"
import { dirname, join, resolve } from "node:path"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import * as Global from "../../../foundation/environment/Global.ts"
import * as Location from "../../../foundation/event/Location.ts"
import { define } from "../PluginHost.ts"
import type * as Reference from "../Reference.ts"

const pathFrom = (base: string, home: string, path: string) =>
  path.startsWith("~/") ? join(home, path.slice(2)) : resolve(base, path)

type Written = NonNullable<ConfigV2.Info["references"]>[string]

const sourceOf = (written: Written, locate: (path: string) => string): Reference.Source => {
  if (typeof written !== "string") {
    const { path, ...others } = { path: undefined, ...written }
    if ("repository" in others) return { type: "git", ...others }
    return { type: "local", ...others, path: locate(path ?? "") }
  }
  return /^[./~]/.test(written) ? { type: "local", path: locate(written) } : { type: "git", repository: written }
}

/** It has to stand in a prompt. */
const isName = (name: string) => name !== "" && !/[/\s`,]/.test(name)

export const ConfigReferencePlugin = define({
  id: "core/config-reference",
  effect: Effect.fnUntraced(function* ({ reference }) {
    const config = yield* ConfigV2.Service
    const { home } = yield* Global.Service
    const { directory } = yield* Location.Service
    yield* reference.transform(({ add }) =>
      Effect.map(config.entries(), (entries) => {
        for (const { path, info } of entries) {
          const base = path === undefined ? directory : dirname(path)
          for (const [name, written] of Object.entries(info?.references ?? {}))
            if (isName(name))
              add(
                name,
                sourceOf(written, (path) => pathFrom(base, home, path)),
              )
        }
      }),
    )
  }),
})

const isWebAddress = (text: string) => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)

export const ConfigSkillPlugin = define({
  id: "config-skill",
  effect: Effect.fnUntraced(function* ({ skill }) {
    const config = yield* ConfigV2.Service
    const { home } = yield* Global.Service
    const { directory } = yield* Location.Service
    yield* skill.transform(({ source }) =>
      Effect.map(config.entries(), (entries) => {
        for (const { type, path } of entries)
          if (type === "directory")
            for (const name of ["skill", "skills"]) source({ type: "directory", path: join(path, name) })
        for (const text of entries.flatMap(({ info }) => info?.skills ?? []))
          source(
            isWebAddress(text)
              ? { type: "url", url: text }
              : { type: "directory", path: pathFrom(directory, home, text) },
          )
      }),
    )
  }),
})
