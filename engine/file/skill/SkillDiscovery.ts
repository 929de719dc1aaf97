/**
 * Skills that a server offers. They are kept in the engine's cache, one directory each, and fetched again only when the
 * server names a new version; that one takes the old one's place as a whole.
 */
import { randomUUID } from "node:crypto"
import { join } from "node:path"
import { Context, Effect, Layer } from "effect"
import { HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import * as Global from "../../foundation/environment/Global.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { withTransientReadRetry } from "../../foundation/withTransientReadRetry.ts"
import { Index, offered, type OfferedSkill, type SkillFile, versionMarker } from "./SkillIndex.ts"

export interface Interface {
  /** The directories of all skills of an index that can be used by now, in its order. What can't be had is left out. */
  readonly pull: (url: string) => Effect.Effect<ReadonlyArray<string>>
  /** For the next generation: each index has a folder of its own, and the main file of a skill may be called after it. */
  readonly pullNext: (url: string) => Effect.Effect<ReadonlyArray<string>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SkillDiscovery") {}

/** One of these has to be there. */
const mainFilesOf = (name: string) => ["SKILL.md", `${name}.md`]

const baseOf = (url: string) => (url.endsWith("/") ? url : `${url}/`)

/** A server that accepts a request and then says nothing must not keep a session waiting. */
const patience = "30 seconds"

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const fs = yield* FSUtil.Service
    const root = join((yield* Global.Service).cache, "skills")
    const http = withTransientReadRetry(HttpClient.filterStatusOk(yield* HttpClient.HttpClient), 2)

    const fetchIndex = Effect.fnUntraced(function* (url: string) {
      yield* Effect.logInfo("fetching index", { url })
      const response = yield* http.execute(HttpClientRequest.acceptJson(HttpClientRequest.get(url)))
      return yield* HttpClientResponse.schemaBodyJson(Index)(response)
    })

    /** An interrupted download must not pass for the file. */
    const save = Effect.fnUntraced(function* (url: string, target: string) {
      const body = yield* Effect.flatMap(http.get(url), (response) => response.arrayBuffer)
      const draft = `${target}.${randomUUID()}`
      yield* fs.writeWithDirs(draft, new Uint8Array(body)).pipe(
        Effect.andThen(fs.rename(draft, target)),
        Effect.onError(() => Effect.ignore(fs.remove(draft, { force: true }))),
      )
    })

    const download = Effect.fn("Discovery.download")(function* (directory: string, { path, url }: SkillFile) {
      const target = join(directory, path)
      if (yield* fs.existsSafe(target)) return true
      return yield* save(url, target).pipe(
        Effect.timeout(patience),
        Effect.as(true),
        Effect.catch((error) => Effect.as(Effect.logError("failed to download", { url, error }), false)),
      )
    })

    const downloadAll = (directory: string, { files }: OfferedSkill) =>
      Effect.map(
        Effect.forEach(files, (file) => download(directory, file), { concurrency: 8 }),
        (saved) => saved.every(Boolean),
      )

    const isUsable = (directory: string, { mainFiles }: OfferedSkill) =>
      Effect.map(
        Effect.filter(mainFiles, (file) => fs.existsSafe(join(directory, file))),
        (found) => found.length > 0,
      )

    /** Puts the new files where the old ones are, or leaves these as they were. */
    const swap = Effect.fnUntraced(function* (staging: string, directory: string, backup: string) {
      const replaces = yield* fs.existsSafe(directory)
      if (replaces) yield* fs.rename(directory, backup)
      yield* fs
        .rename(staging, directory)
        .pipe(Effect.onError(() => (replaces ? Effect.ignore(fs.rename(backup, directory)) : Effect.void)))
      if (replaces) yield* Effect.ignore(fs.remove(backup, { recursive: true }))
    }, Effect.uninterruptible)

    const refresh = Effect.fnUntraced(function* (skill: OfferedSkill, version: string) {
      const token = randomUUID()
      const staging = `${skill.directory}.tmp-${token}`
      const renew = Effect.gen(function* () {
        if (!(yield* downloadAll(staging, skill)) || !(yield* isUsable(staging, skill))) return
        yield* fs.writeFileString(join(staging, versionMarker), version)
        yield* swap(staging, skill.directory, `${skill.directory}.old-${token}`)
      })
      yield* renew.pipe(
        Effect.catch((error) => Effect.logError("failed to refresh skill", { skill: skill.name, error })),
        Effect.ensuring(Effect.ignore(fs.remove(staging, { recursive: true, force: true }))),
      )
    })

    const bring = Effect.fnUntraced(function* (skill: OfferedSkill) {
      const { directory, version } = skill
      const present = yield* Effect.orElseSucceed(fs.readFileString(join(directory, versionMarker)), () => undefined)
      if (version === undefined || version === present) yield* downloadAll(directory, skill)
      else yield* refresh(skill, version)
      return (yield* isUsable(directory, skill)) ? [directory] : []
    })

    const pull = Effect.fn("Discovery.pull")(function* (base: string, root: string, most: number) {
      const address = `${base}index.json`
      const { skills } = yield* fetchIndex(address).pipe(
        Effect.timeout(patience),
        Effect.catch((error) =>
          Effect.as(Effect.logError("failed to fetch index", { url: address, error }), { skills: [] }),
        ),
      )
      const wanted: Array<OfferedSkill> = []
      for (const entry of skills) {
        const mainFiles = mainFilesOf(entry.name).slice(0, most)
        const skill = offered(base, root, entry, mainFiles)
        if (!mainFiles.some((file) => entry.files.includes(file))) {
          yield* Effect.logWarning("skill entry missing SKILL.md", { url: address, skill: entry.name })
        } else if (skill) wanted.push(skill)
      }
      return (yield* Effect.forEach(wanted, bring, { concurrency: 4 })).flat()
    })

    return Service.of({
      pull: (url) => pull(baseOf(url), root, 1),
      pullNext: (url) => pull(baseOf(url), join(root, Hash.fast(baseOf(url))), 2),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Global.node, httpClient] })

export const use = serviceUse(Service)
