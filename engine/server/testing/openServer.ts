/**
 * An engine that listens, with a scripted model and folders of its own:
 *
 *     await using engine = await openServer([[asks("weather"), "It is sunny."]])
 *     const client = engine.clientIn(engine.folder())
 */
import { ConfigProvider, Layer, Logger, Tracer } from "effect"
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { engineServices } from "../../app/testing/engineServices.ts"
import { createTessaretClient } from "../../client/createTessaretClient.ts"
import type { Replacement } from "../../foundation/service/LayerNode.ts"
import type { Script } from "../../testing/answers.ts"
import { scriptedConfig } from "../../testing/scriptedConfig.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { type ListenOptions, makeServer } from "../Server.ts"
import { serverServices } from "../serverServices.ts"

type Variables = Readonly<Record<string, string>>

export interface Settings extends Partial<ListenOptions> {
  /** Answers requests for a title. */
  readonly title?: Script
  /** Of the server's only user, "tessaret". */
  readonly password?: string
  /** Further variables of the engine's environment. They can lead to the model. */
  readonly environment?: Variables | ((modelURL: string) => Variables)
  readonly tracer?: Tracer.Tracer
  readonly replacements?: ReadonlyArray<Replacement>
}

export const openServer = async (script: Script = [], settings: Settings = {}) => {
  const { title, password, environment = {}, tracer, replacements, ...options } = settings
  const root = realpathSync(mkdtempSync(join(tmpdir(), "server-")))
  const model = await ScriptedModel.open(script, title && { title })
  const further = typeof environment === "function" ? environment(model.baseURL) : environment
  const variables = { ...further, ...(password !== undefined && { TESSARET_SERVER_PASSWORD: password }) }
  const services = Layer.provideMerge(
    engineServices([serverServices], replacements),
    Layer.mergeAll(
      Logger.layer([]),
      tracer ? Layer.succeed(Tracer.Tracer, tracer) : Layer.empty,
      Layer.succeed(ConfigProvider.ConfigProvider, ConfigProvider.fromEnvRecord(variables)),
    ),
  )
  const server = makeServer(services, Layer.makeMemoMapUnsafe())
  const listener = await server.listen({ hostname: "127.0.0.1", port: 0, ...options })
  let folders = 0

  return {
    model,
    server,
    listener,
    baseUrl: listener.url.origin,
    /** A directory that knows the model. */
    folder: (files: Readonly<Record<string, string>> = {}, name = `folder ${++folders}`) => {
      const directory = join(root, name)
      const all = { "tessaret.json": JSON.stringify(scriptedConfig(model.baseURL)), ...files }
      for (const [path, text] of Object.entries(all)) {
        mkdirSync(dirname(join(directory, path)), { recursive: true })
        writeFileSync(join(directory, path), text)
      }
      return directory
    },
    /** One request as it is, for what the client can't or wouldn't do. */
    ask: async (directory: string, request: string, body?: unknown) => {
      const [method = "", path = ""] = request.split(" ")
      const response = await fetch(new URL(path, listener.url), {
        method,
        headers: { "x-tessaret-directory": encodeURIComponent(directory), "content-type": "application/json" },
        ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
      })
      const text = await response.text()
      return { status: response.status, headers: response.headers, body: text && (JSON.parse(text) as any) }
    },
    clientIn: (directory: string) => createTessaretClient({ baseUrl: listener.url.origin, directory }),
    async [Symbol.asyncDispose]() {
      await listener.stop(true)
      await model.close()
      rmSync(root, { recursive: true, force: true })
    },
  }
}
