import { describe, expect, it } from "vitest"
import { internalPlugins } from "../app/internalPlugins.ts"
import * as InternalPlugins from "../plugin/InternalPlugins.ts"
import { openServer, type Settings } from "../server/testing/openServer.ts"
import { openAuthorizationServer } from "./testing/authorizationServer.ts"

type Engine = Awaited<ReturnType<typeof openServer>>

/** An engine with its own logins. */
const openEngine = (environment: NonNullable<Settings["environment"]>) =>
  openServer([[() => true, "Here I am."]], { environment, replacements: [[InternalPlugins.node, internalPlugins]] })

/** A folder in which the provider's models are the scripted one. */
const folderFor = (engine: Engine, provider: string, model: string, more: object = {}) =>
  engine.folder({
    "tessaret.json": JSON.stringify({
      model: `${provider}/${model}`,
      provider: { [provider]: { options: { baseURL: engine.model.baseURL }, ...more } },
    }),
  })

const prompt = async (engine: Engine, folder: string) => {
  await engine.ask(folder, "POST /instance/dispose")
  const { body: session } = await engine.ask(folder, "POST /session")
  const { body } = await engine.ask(folder, `POST /session/${session.id}/message`, {
    parts: [{ type: "text", text: "Hello" }],
  })
  return body.info?.error ?? body.parts.findLast(({ type }: { type: string }) => type === "text")?.text
}

const tokenOf = (engine: Engine) => engine.model.requests.at(-1)?.headers.authorization?.replace("Bearer ", "")

describe("people log in", () => {
  it("to xAI, with a code on any device", async () => {
    const agreed = Promise.withResolvers<boolean>()
    await using server = await openAuthorizationServer({
      clientID: "tessaret-xai",
      routes: { device_authorization: "/device/code", token: "/token" },
      before: async ({ url }) => url === "/token" && agreed.promise,
    })
    await using engine = await openEngine((modelURL) => ({
      TESSARET_XAI_CLIENT_ID: "tessaret-xai",
      TESSARET_XAI_DEVICE_URL: `${server.origin}/device/code`,
      TESSARET_XAI_TOKEN_URL: `${server.origin}/token`,
      TESSARET_XAI_SCOPE: "openid offline_access",
      TESSARET_XAI_API_URL: modelURL,
    }))
    const folder = folderFor(engine, "xai", "grok-4.3")
    const { body: login } = await engine.ask(folder, "POST /provider/xai/oauth/authorize", { method: 0 })
    expect(login.instructions).toMatch(/^Open http.*\/device on any device and enter code: \w{4}-\w{4}$/)
    const finished = engine.ask(folder, "POST /provider/xai/oauth/callback", { method: 0 })
    await server.visit(login.url)
    agreed.resolve(false)
    expect(await finished).toMatchObject({ status: 200, body: true })
    expect(await prompt(engine, folder)).toBe("Here I am.")
    expect(await server.knows(tokenOf(engine))).toBe(true)
  })
})
