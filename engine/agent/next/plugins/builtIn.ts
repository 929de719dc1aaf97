/** The commands and the skill that come with the engine. */
import { Effect } from "effect"
import * as Location from "../../../foundation/event/Location.ts"
import * as Prompt from "../../../prompt/prompts.ts"
import { define } from "../PluginHost.ts"

export const CommandPlugin = define({
  id: "command",
  effect: Effect.fnUntraced(function* ({ command }) {
    const { project } = yield* Location.Service
    const filled = (template: string) => template.replace("${path}", () => project.directory)
    yield* command.transform(({ update }) => {
      update("init", (command) => {
        command.template = filled(Prompt.initialize_default)
        command.description = "guided AGENTS.md setup"
      })
      update("review", (command) => {
        command.template = filled(Prompt.PROMPT_REVIEW)
        command.description = "review changes [commit|branch|pr], defaults to uncommitted"
        command.subtask = true
      })
    })
  }),
})

export const SkillPlugin = define({
  id: "skill",
  effect: ({ skill }) =>
    skill.transform(({ source }) =>
      source({
        type: "embedded",
        skill: {
          name: "customize-tessaret",
          description:
            "Use ONLY when the user is editing or creating tessaret's own configuration: tessaret.json, tessaret.jsonc, files under .tessaret/, or files under ~/.config/tessaret/. Also use when creating or fixing tessaret agents, subagents, commands, skills, plugins, MCP servers, or permission rules. Do not use for the user's own application code, or for any project that is not configuring tessaret itself.",
          location: "/builtin/customize-tessaret.md",
          content: Prompt.customize_tessaret_default,
        },
      }),
    ),
})
