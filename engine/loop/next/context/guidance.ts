/** Which skills and references an agent can turn to. */
import { Context, Effect, Layer, Schema } from "effect"
import type * as AgentV2 from "../../../agent/next/AgentV2.ts"
import * as Reference from "../../../agent/next/Reference.ts"
import * as SkillV2 from "../../../file/skill/SkillV2.ts"
import { optionalOmitted } from "../../../foundation/event/optionalOmitted.ts"
import { makeLocationNode } from "../../../foundation/service/Node.ts"
import * as PermissionV2 from "../../../permission/next/PermissionV2.ts"
import * as SystemContext from "../../../session/next/SystemContext.ts"
import { referencesText } from "../../context/referencesText.ts"

const SkillSummary = Schema.Struct({ name: Schema.String, description: Schema.String })
type SkillSummary = typeof SkillSummary.Type

const ReferenceSummary = Schema.Struct({
  name: Schema.String,
  path: Schema.String,
  description: optionalOmitted(Schema.String),
})
type ReferenceSummary = typeof ReferenceSummary.Type

const byName = (one: { readonly name: string }, other: { readonly name: string }) => one.name.localeCompare(other.name)

const skillsText = (skills: ReadonlyArray<SkillSummary>) => {
  if (skills.length === 0) return "No skills are currently available."
  return [
    "Skills provide specialized instructions and workflows. Load one with the skill tool when a task matches its description.",
    "<available_skills>",
    ...skills.map(({ name, description }) => `- ${name}: ${description}`),
    "</available_skills>",
  ].join("\n")
}

const skillSource = (skills: ReadonlyArray<SkillSummary>) =>
  SystemContext.make<ReadonlyArray<SkillSummary>>({
    key: "core/skill-guidance",
    codec: Schema.Array(SkillSummary),
    load: Effect.succeed(skills),
    baseline: skillsText,
    update: (_, current) =>
      `The available skills have changed. This list supersedes the previous available skills list.\n${skillsText(current)}`,
    removed: () => "Skill guidance is no longer available. Do not use any previously listed skill.",
  })

const referenceSource = (references: ReadonlyArray<ReferenceSummary>) =>
  SystemContext.make<ReadonlyArray<ReferenceSummary>>({
    key: "core/reference-guidance",
    codec: Schema.Array(ReferenceSummary),
    load: Effect.succeed(references),
    baseline: (current) => referencesText(current) ?? "",
    update: (_, current) =>
      `The available project references have changed. This list supersedes the previous reference list.\n${referencesText(current)}`,
    removed: () => "Project reference guidance is no longer available. Do not use previously listed references.",
  })

export class SkillGuidance extends Context.Service<
  SkillGuidance,
  { readonly load: (agent: AgentV2.Selection) => Effect.Effect<SystemContext.SystemContext> }
>()("@tessaret/v2/SkillGuidance") {}

export const skillLayer = Layer.effect(
  SkillGuidance,
  Effect.gen(function* () {
    const skills = yield* SkillV2.Service
    return SkillGuidance.of({
      load: Effect.fn("SkillGuidance.load")(function* ({ info }) {
        if (!info) return SystemContext.empty
        const usable = SkillV2.available(yield* skills.list(), info)
        const isForbidden = PermissionV2.evaluate("skill", "*", info.permissions).effect === "deny"
        if (usable.length === 0 && isForbidden) return SystemContext.empty
        const described = usable.flatMap(({ name, description }) => (description ? [{ name, description }] : []))
        return skillSource(described.toSorted(byName))
      }),
    })
  }),
)

export const skillNode = makeLocationNode({ service: SkillGuidance, layer: skillLayer, deps: [SkillV2.node] })

export class ReferenceGuidance extends Context.Service<
  ReferenceGuidance,
  { readonly load: () => Effect.Effect<SystemContext.SystemContext> }
>()("@tessaret/v2/ReferenceGuidance") {}

export const referenceLayer = Layer.effect(
  ReferenceGuidance,
  Effect.gen(function* () {
    const references = yield* Reference.Service
    return ReferenceGuidance.of({
      load: Effect.fn("ReferenceGuidance.load")(function* () {
        const described = (yield* references.list()).flatMap(({ name, path, description }) =>
          description ? [{ name, path, description }] : [],
        )
        return described.length === 0 ? SystemContext.empty : referenceSource(described.toSorted(byName))
      }),
    })
  }),
)

export const referenceNode = makeLocationNode({
  service: ReferenceGuidance,
  layer: referenceLayer,
  deps: [Reference.node],
})
