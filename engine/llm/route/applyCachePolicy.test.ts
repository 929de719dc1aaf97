import { assert, it } from "vitest"
import { CacheHint, type CachePolicy } from "../CachePolicy.ts"
import { SystemPart } from "../Content.ts"
import { Message } from "../Message.ts"
import { plainRoute, requestOf } from "../testing/plainRoute.ts"
import { ToolDefinition } from "../Tool.ts"
import { applyCachePolicy } from "./applyCachePolicy.ts"

const tool = (name: string) => new ToolDefinition({ name, description: "", inputSchema: {} })
const picture = { type: "media", mediaType: "image/png", data: "AA==" } as const

const asked = (cache: CachePolicy | undefined, routeId = "anthropic-messages") =>
  requestOf(plainRoute.with({ id: routeId }), {
    cache,
    system: SystemPart.content("Be brief"),
    tools: [tool("one"), tool("two")],
    messages: [Message.user("First"), Message.assistant("Yes"), Message.user([Message.text("Look"), picture])],
  })

/** What of the request is marked. */
const marked = (request: ReturnType<typeof asked>) => {
  const { system, tools, messages } = applyCachePolicy(request)
  const parts = [...system, ...messages.flatMap(({ content }) => content)]
  return [...tools.map((one) => ({ ...one, text: one.name })), ...parts].flatMap((part) =>
    "cache" in part && part.cache && "text" in part ? [part.text] : [],
  )
}

it.for([
  [undefined, ["two", "Be brief", "Look"]],
  ["none", []],
  [{ messages: "latest-assistant" }, ["Yes"]],
  [{ messages: { tail: 2 } }, ["Yes", "Look"]],
  [{ messages: { tail: 0 } }, []],
] as const)("the policy %o marks %o", ([policy, texts]) => {
  assert.deepStrictEqual(marked(asked(policy)), [...texts])
})

it("requests of providers that keep prompts by themselves stay as they are, and so do marks that are there", () => {
  const chat = asked("auto", "openai-chat")
  assert.strictEqual(applyCachePolicy(chat), chat)
  const own = applyCachePolicy(asked({ system: true, ttlSeconds: 60 }))
  const again = applyCachePolicy(asked({ system: true }))
  assert.deepStrictEqual(own.system[0]?.cache, new CacheHint({ type: "ephemeral", ttlSeconds: 60 }))
  assert.strictEqual(applyCachePolicy(again), again)
})
