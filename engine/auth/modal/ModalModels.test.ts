import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { Effect } from "effect"
import { afterAll, beforeAll, expect, it } from "vitest"
import type { Hooks, PluginInput } from "../../plugin/PluginHooks.ts"
import { modelOf } from "../../provider/testing/modelOf.ts"
import { ModalPlugin } from "../ModalPlugin.ts"
import { price } from "./ModalModels.ts"

let answer: unknown
const server = createServer(({ headers, url }, response) => {
  const isAllowed = headers.authorization === "Bearer key" && url === "/v1/models"
  response.writeHead(isAllowed ? 200 : 401).end(JSON.stringify(answer))
})
beforeAll(() => new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve)))
afterAll(() => void server.close())

const list = async () => {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`
  const npm = "@ai-sdk/openai-compatible"
  const known = modelOf("modal", npm, "base", { name: "Base", api: { id: "base", npm, url } })
  const hooks = (await ModalPlugin({ run: Effect.runPromise })({} as PluginInput)) as Hooks
  const auth = { type: "api", key: "key" } as const
  const models = await hooks.provider?.models?.({ models: { base: known } }, { auth })
  return { known, models, url }
}

it("Modal's own list counts, and the catalogue says the rest", async () => {
  const reasoning_options = [{ type: "effort", values: ["low", null] }]
  const pricing = { prompt: "0.0000002", completion: "free" }
  answer = { data: [{ id: "live", base_model_id: "base", input_modalities: ["text"], pricing, reasoning_options }] }
  const { known, models, url } = await list()
  expect(Object.keys(models ?? {})).toEqual(["live"])
  expect(models?.["live"]).toMatchObject({
    name: "Base",
    api: { id: "live", url },
    limit: known.limit,
    cost: { input: 0.2, output: known.cost.output },
    capabilities: { attachment: false, input: { text: true, image: false } },
    variants: { low: { reasoningEffort: "low" }, none: { reasoningEffort: "none" } },
  })
})

it("the catalogue's models stay while Modal's list can't be read", async () => {
  answer = { data: [{ name: "nameless" }] }
  const { known, models } = await list()
  expect(models).toEqual({ base: known })
})

it("a price that isn't a number is unknown", () => {
  expect([price(undefined, 3), price("free", 3), price("", 3), price(0, 3)]).toEqual([3, 3, 3, 0])
})
