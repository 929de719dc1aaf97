/*
 * Checks the texts that a model gets beside its conversation: surroundings, references, skills and
 * the instructions of servers. `environmentText` is called directly with a fixed date, while the
 * rest goes through the real layer with its three services replaced by fixed lists. A test hands
 * `describe` the lists it needs and a function that picks one operation of the service.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import * as References from "../../agent/References.ts"
import * as Skill from "../../file/skill/Skill.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type { Rule } from "../../permission/PermissionRule.ts"
import { opus } from "../../session/testing/model.ts"
import { inInstance } from "../../session/testing/sessionStore.ts"
import * as MCP from "../../mcp/MCP.ts"
import { environmentText } from "./environmentText.ts"
import * as SystemPrompt from "./SystemPrompt.ts"

const agentWith = (permission: ReadonlyArray<Rule> = []): Agent.Info => ({
  name: "build",
  mode: "primary",
  options: {},
  permission,
})

const deny = (permission: string): Rule => ({ permission, pattern: "*", action: "deny" })

/** A prompt in surroundings of the test's own. */
const describe = <A>(
  ask: (prompt: SystemPrompt.Interface) => Effect.Effect<A>,
  known: {
    readonly references?: ReadonlyArray<References.Reference>
    readonly skills?: ReadonlyArray<Skill.Info>
    readonly servers?: ReadonlyArray<MCP.Instructions>
  } = {},
) =>
  SystemPrompt.Service.use(ask).pipe(
    inInstance,
    Effect.provide(
      LayerNode.compile(SystemPrompt.node, [
        [References.node, Layer.succeed(References.Service, { list: () => Effect.succeed(known.references ?? []) })],
        [Skill.node, Layer.mock(Skill.Service, { available: () => Effect.succeed(known.skills ?? []) })],
        [MCP.node, Layer.mock(MCP.Service, { instructions: () => Effect.succeed(known.servers ?? []) })],
      ]),
    ),
  )

it("a model learns where it is, and what day it is", () => {
  // `Date` counts months from zero, so the 2 below stands for March.
  const instance = { directory: "/a/b", worktree: "/a", project: { id: "p", worktree: "/a", vcs: "git" } } as const
  assert.strictEqual(
    environmentText({ ...opus, api: { ...opus.api, id: "opus-4" } }, instance, new Date(2026, 2, 5)),
    `You are powered by the model named opus-4. The exact model ID is anthropic/opus-4
Here is some useful information about the environment you are running in:
<env>
  Working directory: /a/b
  Workspace root folder: /a
  Is directory a git repo: yes
  Platform: ${process.platform}
  Today's date: Thu Mar 05 2026
</env>`,
  )
})

it.effect("references with a description are named in order, others aren't", () =>
  Effect.gen(function* () {
    const ask = ({ environment }: SystemPrompt.Interface) => environment(opus)
    // The one text is that of the surroundings: a reference without a description doesn't add a
    // second.
    assert.lengthOf(yield* describe(ask, { references: [{ name: "a", path: "/a" }] }), 1)
    const references = [
      { name: "b", path: "/b", description: "Second" },
      { name: "a", path: "/a", description: "First" },
    ]
    // The references come in as b, a and must come out as a, b. The first text, the surroundings,
    // is skipped.
    const [, text] = yield* describe(ask, { references })
    assert.match(text!, /<name>a<[^]+<description>First<[^]+<name>b<[^]+<\/available_references>$/)
  }),
)

it.effect("an agent learns of the skills that it may use", () =>
  Effect.gen(function* () {
    const skills = [{ name: "draw", description: "Draws", location: "/a&b/SKILL.md", content: "" }]
    // A denied skill tool gives no text at all, although a skill exists.
    const forbidden = yield* describe(({ skills: of }) => of(agentWith([deny("skill")])), { skills })
    assert.isUndefined(forbidden)
    const text = yield* describe(({ skills: of }) => of(agentWith()), { skills })
    // The `&` of the path must arrive escaped, since the list is written as tags.
    assert.include(text, "    <location>/a&amp;b/SKILL.md</location>\n  </skill>\n</available_skills>")
    // Here the tool is allowed but there is no skill, and the agent is told so instead of getting
    // nothing.
    assert.match((yield* describe(({ skills: of }) => of(agentWith())))!, /\nNo skills are currently available\.$/)
  }),
)

it.effect("a server speaks to an agent that can use one of its tools", () =>
  Effect.gen(function* () {
    const servers = [
      { name: "files", instructions: "Read.\n\nWrite.", tools: ["files_read", "files_write"] },
      { name: "closed", instructions: "Hello", tools: ["closed_door"] },
      { name: "plain", instructions: "Hi", tools: [] },
    ]
    // The agent's rules close `closed_door`, the session's only one of the two tools of `files`.
    // So `files` stays, `closed` goes, and `plain` stays because it has no tools that could be
    // denied. The blank line in the instructions is indented too: the expected text holds a line
    // of four spaces, which an editor must not trim.
    const ask = ({ mcp }: SystemPrompt.Interface) => mcp(agentWith([deny("closed_*")]), [deny("files_write")])
    assert.strictEqual(
      yield* describe(ask, { servers }),
      `<mcp_instructions>
  <server name="files">
    Read.
    
    Write.
  </server>
  <server name="plain">
    Hi
  </server>
</mcp_instructions>`,
    )
    // With `closed` alone nothing is left to say, and the result is undefined, not an empty pair
    // of tags.
    assert.isUndefined(yield* describe(ask, { servers: servers.slice(1, 2) }))
  }),
)
