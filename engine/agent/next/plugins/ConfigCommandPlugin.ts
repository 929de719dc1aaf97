/** The commands that the configuration changes or adds, in its documents and in files of their own. */
import { Effect, Exit, type Types } from "effect"
import * as ConfigParse from "../../../config/ConfigParse.ts"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import { Command } from "../../../config/next/document/ConfigV2.ts"
import type * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import type * as CommandV2 from "../CommandV2.ts"
import { define } from "../PluginHost.ts"
import { configuredModel } from "./configuredModel.ts"
import { markdownFiles } from "./markdownFiles.ts"

const commandsIn = Effect.fnUntraced(function* (entry: ConfigV2.Entry) {
  if (entry.type === "document") return Object.entries(entry.info.commands ?? {})
  const files = yield* markdownFiles(entry.path, "{command,commands}/**/*.md")
  const commands = files.flatMap(({ name, fields, body }) => {
    const decoded = ConfigParse.decode(Command, { ...fields, template: body })
    return Exit.isSuccess(decoded) ? [[name, decoded.value] as const] : []
  })
  // Two files can have one name, and the later one replaces the other.
  return [...new Map(commands)]
})

const change = (command: Types.DeepMutable<CommandV2.Info>, { model, variant, ...replaced }: Command): void => {
  const named = configuredModel({ model, variant }, command.model)
  if (named) command.model = named
  Object.assign(command, replaced)
}

export const ConfigCommandPlugin = define({
  id: "config-command",
  effect: Effect.fnUntraced(function* ({ command }) {
    const config = yield* ConfigV2.Service
    const services = yield* Effect.context<FSUtil.Service>()
    yield* command.transform(({ update }) =>
      Effect.gen(function* () {
        const commands = (yield* Effect.forEach(yield* config.entries(), commandsIn)).flat()
        for (const [name, entry] of commands) update(name, (command) => change(command, entry))
      }).pipe(Effect.provideContext(services)),
    )
  }),
})
