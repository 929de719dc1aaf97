/** The skills of a location, from the sources that its plugins name. */
import { Context, Effect, Layer, Schema, Semaphore } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { requireWhole } from "../../foundation/requireWhole.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as State from "../../foundation/State.ts"
import * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import { loadSkillFiles } from "./loadSkillFiles.ts"
import * as SkillDiscovery from "./SkillDiscovery.ts"

const { Boolean, Literal, String, Struct } = Schema

export const Info = Struct({
  name: String,
  /** When to use it. */
  description: optionalOmitted(String),
  /** Whether users call it like a command. */
  slash: optionalOmitted(Boolean),
  /** The path of its file. */
  location: String,
  /** What it teaches. */
  content: String,
}).annotate({ identifier: "SkillV2.Info" })
export type Info = typeof Info.Type

export const DirectorySource = Struct({ type: Literal("directory"), path: String }).annotate({
  identifier: "SkillV2.DirectorySource",
})
/** The address of an index. */
export const UrlSource = Struct({ type: Literal("url"), url: String }).annotate({ identifier: "SkillV2.UrlSource" })
export const EmbeddedSource = Struct({ type: Literal("embedded"), skill: Info }).annotate({
  identifier: "SkillV2.EmbeddedSource",
})
export const Source = Schema.Union([DirectorySource, UrlSource, EmbeddedSource]).annotate({
  identifier: "SkillV2.Source",
})
export type Source = typeof Source.Type

export interface SkillDraft {
  /** A source that is there already stays where it is. */
  readonly source: (source: Source) => void
  readonly list: () => ReadonlyArray<Source>
}

export interface Interface extends Pick<State.State<Array<Source>, SkillDraft>, "transform" | "reload"> {
  readonly sources: () => Effect.Effect<ReadonlyArray<Source>>
  /** Each name once. Later sources win. A source is read once, when it is first listed. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Skill") {}

/** Those that the agent may use. */
export const available = (
  skills: ReadonlyArray<Info>,
  { permissions }: { readonly permissions: PermissionV2.Ruleset },
): ReadonlyArray<Info> =>
  skills.filter(({ name }) => PermissionV2.evaluate("skill", name, permissions).effect !== "deny")

/** Sources with the same key are equal. */
const keyOf = (source: Source): string => {
  if (source.type === "embedded") return `embedded:${source.skill.name}`
  return source.type === "url" ? `url:${source.url}` : `directory:${source.path}`
}

const isSource = Schema.is(Source)

const draftOf = (sources: Array<Source>): SkillDraft => ({
  source: (source) => {
    requireWhole(isSource(source), "a source of skills")
    if (!sources.some((present) => keyOf(present) === keyOf(source))) sources.push(source)
  },
  list: () => sources,
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const discovery = yield* SkillDiscovery.Service
    const state = State.create<Array<Source>, SkillDraft>({ initial: () => [], draft: draftOf })
    const loaded = new Map<string, ReadonlyArray<Info>>()
    const oneAtATime = Semaphore.makeUnsafe(1).withPermits(1)

    const load = Effect.fn("SkillV2.load")(
      function* (source: Source) {
        if (source.type === "embedded") return [source.skill]
        const directories = source.type === "url" ? yield* discovery.pullNext(source.url) : [source.path]
        return (yield* Effect.forEach(directories, loadSkillFiles)).flat()
      },
      Effect.provideService(FSUtil.Service, files),
    )

    const skillsOf = Effect.fnUntraced(function* (source: Source) {
      const key = keyOf(source)
      const skills = loaded.get(key) ?? (yield* load(source))
      loaded.set(key, skills)
      return skills
    })

    return Service.of({
      transform: state.transform,
      reload: state.reload,
      sources: Effect.fn("SkillV2.sources")(() => Effect.sync(state.get)),
      list: Effect.fn("SkillV2.list")(function* () {
        const skills = (yield* Effect.forEach(state.get(), skillsOf)).flat()
        return [...new Map(skills.map((skill) => [skill.name, skill])).values()]
      }, oneAtATime),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node, SkillDiscovery.node] })

export const use = serviceUse(Service)
