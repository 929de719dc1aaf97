/**
 * The public catalogue of models: who offers which, what they can do, and what they cost. The engine brings a copy; where a
 * catalogue service is set, a newer one is fetched every hour and shared by all engines of the user.
 */
import { Clock, Context, Effect, Layer, Option, Schema } from "effect"
import { HttpClient } from "effect/http"
import { join } from "node:path"
import { Flag } from "../../foundation/environment/Flag.ts"
import * as Global from "../../foundation/environment/Global.ts"
import { InstallationChannel, InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"
import * as Event from "../../foundation/event/Event.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { replaceFile } from "../../foundation/filesystem/replaceFile.ts"
import * as EffectFlock from "../../foundation/lock/EffectFlock.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { withTransientReadRetry } from "../../foundation/withTransientReadRetry.ts"
import { isPlainRecord } from "../deepMerge.ts"
import { orElseLog } from "../orElseLog.ts"
import type { CataluxDocument } from "./CataluxDocument.ts"

export type * from "./CataluxDocument.ts"

export const Refreshed = Event.define({ type: "catalux.refreshed", schema: {} })
export const Definitions = Event.inventory(Refreshed)

export interface Interface {
  /** The same document for all readers, until a refresh brings another. */
  readonly get: () => Effect.Effect<CataluxDocument>
  /** Fetches the catalogue unless it is fresh, or in any case when forced. A failure is only logged. */
  readonly refresh: (force?: boolean) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Catalux") {}

export interface Settings {
  /** The address of the catalogue service. Without one, nothing is fetched. */
  readonly url: string | undefined
  /** A file to read in place of what was fetched. */
  readonly path: string | undefined
  readonly disableFetch: boolean
  readonly client: string
}

const settings: Settings = {
  url: Flag.TESSARET_MODELS_URL,
  path: Flag.TESSARET_MODELS_PATH,
  disableFetch: Flag.TESSARET_DISABLE_MODELS_FETCH,
  client: Flag.TESSARET_CLIENT,
}

/** In milliseconds. Engines that start together fetch once. */
const ttl = 5 * 60 * 1000

class InvalidCatalogue extends Schema.TaggedError<InvalidCatalogue>()("InvalidCatalogue", { url: Schema.String }) {
  override get message() {
    return `${this.url} didn't answer with a catalogue of models`
  }
}

/** Nothing for a text that isn't JSON. */
const parse = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** A login page or an error report must not take the place of a good catalogue. */
const isCatalogue = (content: unknown) =>
  isPlainRecord(content) &&
  Object.values(content).some((provider) => isPlainRecord(provider) && isPlainRecord(provider["models"]))

const loadSnapshot = async (): Promise<CataluxDocument> => {
  const { default: document } = await import("./snapshot.json", { with: { type: "json" } })
  return document as CataluxDocument
}

export const layerOf = ({ url, path, disableFetch, client }: Settings) =>
  Layer.effect(
    Service,
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const locks = yield* EffectFlock.Service
      const events = yield* EventV2.Service
      const http = withTransientReadRetry(yield* HttpClient.HttpClient, 2).pipe(HttpClient.filterStatusOk)
      const { cache } = yield* Global.Service
      const file = join(cache, url ? `models-${Hash.fast(url)}.json` : "models.json")
      const agent = `tessaret/${InstallationChannel}/${InstallationVersion}/${client}`

      /** In milliseconds; nothing while there is no file. */
      const modified = fs.stat(file).pipe(
        Effect.map(({ mtime }) => Option.match(mtime, { onNone: () => 0, onSome: (time) => time.getTime() })),
        Effect.orElseSucceed(() => undefined),
      )

      /** The time of the file that the loaded document came from. */
      let loadedFrom: { readonly time: number | undefined } | undefined

      const populate = Effect.gen(function* () {
        loadedFrom = { time: yield* modified }
        const text = yield* Effect.orElseSucceed(fs.readFileString(path ?? file), () => "null")
        const content = parse(text)
        if (isPlainRecord(content)) return content as CataluxDocument
        if (content === undefined && path === undefined) yield* Effect.ignore(fs.remove(file))
        return yield* Effect.promise(loadSnapshot)
      }).pipe(Effect.withSpan("Catalux.populate"))
      const [loaded, invalidate] = yield* Effect.cachedInvalidateWithTTL(populate, Infinity)

      const announce = Effect.gen(function* () {
        loadedFrom = undefined
        yield* invalidate
        yield* events.publish(Refreshed, {})
      })

      /** What another engine has fetched in the meantime is news here too. */
      const isFresh = Effect.gen(function* () {
        const time = yield* modified
        if (time === undefined || (yield* Clock.currentTimeMillis) - time >= ttl) return false
        if (loadedFrom && loadedFrom.time !== time) yield* announce
        return true
      })

      const fetchApi = Effect.fn("Catalux.fetchApi")(function* (address: string) {
        const response = yield* http.get(`${address}/api.json`, { headers: { "User-Agent": agent } })
        return yield* response.text
      }, Effect.timeout("10 seconds"))

      const fetchAndWrite = Effect.fn("Catalux.fetchAndWrite")(function* (address: string) {
        const text = yield* fetchApi(address)
        if (!isCatalogue(parse(text))) return yield* new InvalidCatalogue({ url: address })
        yield* Effect.provideService(replaceFile(file, text), FSUtil.Service, fs)
      })

      const refreshFrom = (address: string, force: boolean) =>
        Effect.gen(function* () {
          // Another engine may have fetched it while this one waited for the lock.
          if (!force && (yield* isFresh)) return
          yield* fetchAndWrite(address)
          yield* announce
        }).pipe(locks.withLock(`catalux:${file}`))

      const refresh = Effect.fn("Catalux.refresh")(function* (force = false) {
        if (!url || disableFetch || (!force && (yield* isFresh))) return
        yield* orElseLog("the model catalogue can't be refreshed", { url }, undefined)(refreshFrom(url, force))
      })

      if (url && !disableFetch)
        yield* refresh().pipe(Effect.andThen(Effect.sleep("60 minutes")), Effect.forever, Effect.forkScoped)

      return Service.of({ get: Effect.fn("Catalux.get")(() => loaded), refresh })
    }),
  )

export const layer = layerOf(settings)

export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Global.node, EffectFlock.node, EventV2.node, httpClient],
})

export const use = serviceUse(Service)
