import { Effect, Layer } from "effect"
import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest"
import { internalPluginsWith } from "../app/internalPlugins.ts"
import { createTessaretClient } from "../client/createTessaretClient.ts"
import * as EngineAccess from "../plugin/EngineAccess.ts"
import * as InternalPlugins from "../plugin/InternalPlugins.ts"
import type { CataluxDocument } from "../provider/catalog/CataluxDocument.ts"
import * as Catalux from "../provider/catalog/Catalux.ts"
import snapshot from "../provider/catalog/snapshot.json" with { type: "json" }
import { openServer, type Settings } from "../server/testing/openServer.ts"
import { openAuthorizationServer } from "./testing/authorizationServer.ts"
import { openChatGPT } from "./testing/openChatGPT.ts"

type Engine = Awaited<ReturnType<typeof openServer>>

/** The authorisation server tells at length that it isn't meant for production. */
beforeAll(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue()
})
afterAll(() => vi.restoreAllMocks())

const providerOf = (id: string, models: CataluxDocument[string]["models"] = {}, api?: string) => ({
  [id]: { id, name: id, npm: "@ai-sdk/openai-compatible", models, ...(api && { api }) },
})

/** Of providers that the engine's own catalogue doesn't have. */
const catalogue: CataluxDocument = {
  ...(snapshot as CataluxDocument),
  ...providerOf("digitalocean"),
  ...providerOf("github-copilot", { "gpt-4o": { id: "gpt-4o", name: "GPT" }, "gpt-3": { id: "gpt-3", name: "Old" } }),
  ...providerOf("snowflake-cortex", { "claude-sonnet-4-5": { id: "claude-sonnet-4-5", name: "Claude" } }),
}

/** An engine with its own logins, which reach it as plugins do. */
const openEngine = async (
  environment: NonNullable<Settings["environment"]>,
  openPage: (url: string) => void = () => {},
) => {
  let url: URL | undefined
  const access = { url: () => url, fetch, headers: () => undefined, createTessaretClient }
  const engine = await openServer([[() => true, "Here I am."]], {
    environment,
    replacements: [
      [InternalPlugins.node, internalPluginsWith(openPage)],
      [Catalux.node, Layer.mock(Catalux.Service, { get: () => Effect.succeed(catalogue) })],
      [EngineAccess.node, Layer.succeed(EngineAccess.Service, { server: () => Effect.succeed(access) })],
    ],
  })
  url = new URL(engine.baseUrl)
  return engine
}

/** A folder in which the provider's models are the scripted one. */
const folderFor = (engine: Engine, provider: string, model: string) =>
  engine.folder({
    "tessaret.json": JSON.stringify({
      model: `${provider}/${model}`,
      provider: { [provider]: { options: { baseURL: engine.model.baseURL } } },
    }),
  })

const prompt = async (engine: Engine, folder: string, settings: object = {}) => {
  const { body: session } = await engine.ask(folder, "POST /session", settings)
  const { body } = await engine.ask(folder, `POST /session/${session.id}/message`, {
    parts: [{ type: "text", text: "Hello" }],
  })
  if (!body.parts) return body
  return body.info?.error ?? body.parts.findLast(({ type }: { type: string }) => type === "text")?.text
}

const headersOf = (engine: Engine) => engine.model.requests.at(-1)?.headers ?? {}
const tokenOf = (engine: Engine) => headersOf(engine)["authorization"]?.replace("Bearer ", "")

const begin = (engine: Engine, folder: string, provider: string, method = 0, inputs = {}) =>
  engine.ask(folder, `POST /provider/${provider}/oauth/authorize`, { method, inputs })

const finish = (engine: Engine, folder: string, provider: string) =>
  engine.ask(folder, `POST /provider/${provider}/oauth/callback`, { method: 0 })

/** What a folder can use is worked out once. */
const expectAnswer = async (engine: Engine, folder: string) => {
  await engine.ask(folder, "POST /instance/dispose")
  expect(await prompt(engine, folder)).toBe("Here I am.")
}

const xai = (origin: string) => (modelURL: string) => ({
  TESSARET_XAI_CLIENT_ID: "tessaret",
  TESSARET_XAI_DEVICE_URL: `${origin}/device/code`,
  TESSARET_XAI_TOKEN_URL: `${origin}/token`,
  TESSARET_XAI_SCOPE: "openid offline_access",
  TESSARET_XAI_API_URL: modelURL,
})

const deviceRoutes = { device_authorization: "/device/code", token: "/token" }

describe("people log in", () => {
  it("to xAI with a code on any device, and stay so in all folders", async () => {
    const agreed = Promise.withResolvers<boolean>()
    await using server = await openAuthorizationServer({
      clientID: "tessaret",
      routes: deviceRoutes,
      before: async ({ url }) => url === "/token" && agreed.promise,
      // Each request finds an old token.
      lifetime: 1,
    })
    await using engine = await openEngine(xai(server.origin))
    const folder = folderFor(engine, "xai", "grok-4.3")
    const { body: login } = await begin(engine, folder, "xai")
    expect(login.instructions).toMatch(/^Open http.*\/device on any device and enter code: \w{4}-\w{4}$/)
    const finished = finish(engine, folder, "xai")
    await server.visit(login.url)
    agreed.resolve(false)
    expect(await finished).toMatchObject({ status: 200, body: true })
    await expectAnswer(engine, folder)
    expect(await server.knows(tokenOf(engine))).toBe(true)
    const folders = Array.from({ length: 5 }, () => folderFor(engine, "xai", "grok-4.3"))
    const answers = await Promise.all(folders.map((other) => prompt(engine, other)))
    expect(new Set(answers)).toEqual(new Set(["Here I am."]))
    expect(server.renewals.granted).toBeGreaterThan(1)
    expect(server.renewals.refused).toBe(0)
  })

  const chatGPT = (origin: string) => (modelURL: string) => ({
    TESSARET_OPENAI_CLIENT_ID: "tessaret",
    TESSARET_OPENAI_ISSUER: origin,
    TESSARET_OPENAI_CODEX_URL: `${modelURL}/responses`,
    TESSARET_OPENAI_API_URL: modelURL,
  })

  it("to ChatGPT in the browser", async () => {
    await using server = await openChatGPT()
    await using engine = await openEngine(chatGPT(server.origin))
    const folder = folderFor(engine, "openai", "gpt-5.5")
    const { body: login } = await begin(engine, folder, "openai")
    expect(await (await fetch("http://localhost:1455/auth/callback?error=x&state=guessed")).text()).toContain("CSRF")
    // The person may be faster than the client.
    expect(await server.visit(login.url)).toContain("Tessaret is now connected to ChatGPT.")
    expect((await finish(engine, folder, "openai")).body).toBe(true)
    await expectAnswer(engine, folder)
    expect(await server.knows(tokenOf(engine))).toBe(true)
    expect(headersOf(engine)).toMatchObject({ originator: "tessaret", upgrade: "websocket" })
    await expect(fetch("http://localhost:1455/")).rejects.toThrow()
    // The finished login can't be stored over a renewed one.
    expect((await finish(engine, folder, "openai")).body).toEqual({
      name: "ProviderAuthOauthMissing",
      data: { providerID: "openai" },
    })
  })

  it("to ChatGPT with a code", async () => {
    await using server = await openChatGPT()
    await using engine = await openEngine(chatGPT(server.origin))
    const folder = folderFor(engine, "openai", "gpt-5.5")
    const { body: login } = await begin(engine, folder, "openai", 1)
    expect(login).toMatchObject({ url: `${server.origin}/codex/device`, instructions: "Enter code: ABCD" })
    const finished = finish(engine, folder, "openai")
    await server.enterCode()
    expect((await finished).body).toBe(true)
    await expectAnswer(engine, folder)
    expect(await server.knows(tokenOf(engine))).toBe(true)
  })

  it("to GitHub Copilot, which lists its models", async () => {
    const listed = (id: string, model_picker_enabled: boolean) => ({
      id,
      name: `${id} there`,
      version: `${id}-2026-01-01`,
      model_picker_enabled,
      supported_endpoints: ["/chat/completions"],
      capabilities: {
        family: "gpt",
        limits: { max_prompt_tokens: 100_000, max_output_tokens: 8000 },
        supports: { tool_calls: true },
      },
    })
    let modelURL = ""
    const tokens = { "/login/device/code": "/device/code", "/login/oauth/access_token": "/token" }
    const forward = async (address: string, { headers }: IncomingMessage, body: string | URLSearchParams) => {
      const { authorization = "", "x-initiator": initiator = "" } = headers
      const answer = await fetch(address, {
        method: "POST",
        body,
        headers: { ...(authorization && { authorization }), "x-initiator": String(initiator) },
      })
      return answer.text()
    }
    await using server = await openAuthorizationServer({
      clientID: "tessaret",
      routes: deviceRoutes,
      scopes: ["read:user"],
      before: async (request, response, origin) => {
        const { url = "" } = request
        const [, path] = url.split("/copilot")
        if (path === "/models") {
          const data = [listed("gpt-4o", true), listed("gpt-4.1", false), { id: "damaged" }]
          response.end(JSON.stringify({ data }))
          return true
        }
        const target = tokens[url as keyof typeof tokens]
        if (!target && !path) return false
        const body = await text(request)
        // GitHub answers its refusals as successes.
        const answer = target
          ? await forward(origin + target, request, new URLSearchParams(JSON.parse(body)))
          : await forward(modelURL + path, request, body)
        response.writeHead(200, { "content-type": target ? "application/json" : "text/event-stream" }).end(answer)
        return true
      },
    })
    await using engine = await openEngine((url) => {
      modelURL = url
      return {
        TESSARET_GITHUB_CLIENT_ID: "tessaret",
        TESSARET_GITHUB_URL: server.origin,
        TESSARET_COPILOT_API_URL: `${server.origin}/copilot`,
      }
    })
    const folder = engine.folder({ "tessaret.json": JSON.stringify({ model: "github-copilot/gpt-4o" }) })
    const { body: login } = await begin(engine, folder, "github-copilot")
    const code = login.instructions.replace("Enter code: ", "")
    await server.visit(`${login.url}?user_code=${code}`)
    expect((await finish(engine, folder, "github-copilot")).body).toBe(true)
    await expectAnswer(engine, folder)
    const { headers } = await engine.model.received(({ purpose }) => purpose === "turn")
    expect(await server.knows(headers["authorization"]?.replace("Bearer ", ""))).toBe(true)
    expect(headers["x-initiator"]).toBe("user")
    const { body: sessions } = await engine.ask(folder, "GET /session")
    // An agent has started this one.
    expect(await prompt(engine, folder, { parentID: sessions[0].id })).toBe("Here I am.")
    expect(headersOf(engine)["x-initiator"]).toBe("agent")
    expect(await engine.model.received(({ purpose }) => purpose === "title")).toMatchObject({ model: "gpt-4.1" })
    const { body } = await engine.ask(folder, "GET /provider")
    const { models } = body.all.find(({ id }: { id: string }) => id === "github-copilot")
    expect(Object.values(models)).toMatchObject([{ id: "gpt-4o", name: "GPT", limit: { context: 100_000 } }])
  })

  it("to Snowflake at their own account", async () => {
    await using server = await openAuthorizationServer({
      clientID: "tessaret",
      secret: "secret",
      routes: { authorization: "/oauth/authorize", token: "/oauth/token-request" },
      redirects: ["http://127.0.0.1/oauth/callback"],
      scopes: ["refresh_token", "session:role:ANALYST"],
    })
    const opened: Array<string> = []
    const settings = (modelURL: string) => ({
      TESSARET_SNOWFLAKE_CLIENT_ID: "tessaret",
      TESSARET_SNOWFLAKE_CLIENT_SECRET: "secret",
      TESSARET_SNOWFLAKE_URL: server.origin,
      TESSARET_SNOWFLAKE_API_URL: modelURL,
    })
    await using engine = await openEngine(settings, (url) => opened.push(url))
    const folder = folderFor(engine, "snowflake-cortex", "claude-sonnet-4-5")
    const harmful = await begin(engine, folder, "snowflake-cortex", 0, { account: "evil.example/x?" })
    expect(harmful.body).toMatchObject({ name: "ProviderAuthValidationFailed", data: { field: "account" } })
    const inputs = { account: "https://myorg-me.snowflakecomputing.com/", role: "ANALYST" }
    const { body: login } = await begin(engine, folder, "snowflake-cortex", 0, inputs)
    expect(opened.at(-1)).toBe(login.url)
    expect(await server.visit(login.url)).toContain("Tessaret is now connected to Snowflake.")
    expect((await finish(engine, folder, "snowflake-cortex")).body).toBe(true)
    await expectAnswer(engine, folder)
    expect(await server.knows(tokenOf(engine))).toBe(true)
  })

  it("to DigitalOcean, whose routers become models", async () => {
    const asked: Array<string | undefined> = []
    const server = createServer(({ headers }, response) => {
      asked.push(headers.authorization)
      response.end(JSON.stringify({ model_routers: [{ name: "mine", uuid: "1" }, { uuid: "nameless" }] }))
    }).listen(0, "127.0.0.1")
    await vi.waitFor(() => expect(server.listening).toBe(true))
    await using engine = await openEngine((modelURL) => ({
      TESSARET_DIGITALOCEAN_CLIENT_ID: "tessaret",
      TESSARET_DIGITALOCEAN_API_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      TESSARET_DIGITALOCEAN_INFERENCE_URL: modelURL,
    }))
    const folder = folderFor(engine, "digitalocean", "router:mine")
    const { body: login } = await begin(engine, folder, "digitalocean")
    const state = new URL(login.url).searchParams.get("state")
    const report = (body: object) =>
      fetch("http://localhost:1456/auth/token", { method: "POST", body: JSON.stringify(body) })
    expect((await report({ access_token: "stolen", state: "guessed" })).status).toBe(400)
    expect((await report({ access_token: "token-of-the-person", expires_in: "0", state })).status).toBe(200)
    expect((await finish(engine, folder, "digitalocean")).body).toBe(true)
    await expectAnswer(engine, folder)
    expect(tokenOf(engine)).toBe("token-of-the-person")
    expect(asked).toEqual(["Bearer token-of-the-person"])
    server.close()
  })
})

it("a key for OpenAI is used over a socket too, but only at OpenAI", async () => {
  for (const isAtOpenAI of [true, false]) {
    await using engine = await openEngine((modelURL) => (isAtOpenAI ? { TESSARET_OPENAI_API_URL: modelURL } : {}))
    const folder = folderFor(engine, "openai", "gpt-5.5")
    await engine.ask(folder, "PUT /auth/openai", { type: "api", key: "key-of-the-person" })
    await expectAnswer(engine, folder)
    expect(tokenOf(engine)).toBe("key-of-the-person")
    const { headers } = await engine.model.received(({ purpose }) => purpose === "turn")
    expect(headers["upgrade"]).toBe(isAtOpenAI ? "websocket" : undefined)
    const title = await engine.model.received(({ purpose }) => purpose === "title")
    expect(title.headers).not.toHaveProperty("upgrade")
    expect(title.headers).not.toHaveProperty("x-tessaret-title")
  }
})

describe("a login", () => {
  it("isn't offered where the engine isn't registered, and a key always is", async () => {
    vi.stubEnv("CLOUDFLARE_ACCOUNT_ID", "account")
    await using engine = await openEngine({})
    const { body } = await engine.ask(engine.folder(), "GET /provider/auth")
    vi.unstubAllEnvs()
    const kinds = Object.values(body).flatMap((methods) => (methods as Array<{ type: string }>).map(({ type }) => type))
    expect(new Set(kinds)).toEqual(new Set(["api"]))
    expect(body["cloudflare-workers-ai"]).toEqual([{ type: "api", label: "API key", prompts: [] }])
    expect(body["cloudflare-ai-gateway"][0].prompts).toEqual([
      {
        type: "text",
        key: "gatewayId",
        message: "Enter your Cloudflare AI Gateway ID",
        placeholder: "e.g. my-gateway",
      },
    ])
  })

  it("that the provider refuses leaves nothing behind, and tells why", async () => {
    let refusal: object | undefined = { error: "unauthorized_client" }
    const server = createServer(async (request, response) => {
      if (request.url === "/device/code" && !refusal)
        return response.end(
          JSON.stringify({ device_code: "1", user_code: "AB", verification_uri: "http://x", interval: 1 }),
        )
      return response.writeHead(400).end(JSON.stringify(refusal ?? { error: "access_denied" }))
    }).listen(0, "127.0.0.1")
    await vi.waitFor(() => expect(server.listening).toBe(true))
    await using engine = await openEngine(xai(`http://127.0.0.1:${(server.address() as AddressInfo).port}`))
    const folder = engine.folder()
    expect(await finish(engine, folder, "xai")).toMatchObject({
      status: 400,
      body: { name: "ProviderAuthOauthMissing" },
    })
    expect((await begin(engine, folder, "xai")).body).toEqual({
      name: "BadRequest",
      data: { message: 'xAI device code request failed (400): {"error":"unauthorized_client"}' },
    })
    refusal = undefined
    expect((await begin(engine, folder, "xai")).status).toBe(200)
    expect((await finish(engine, folder, "xai")).body).toEqual({ name: "ProviderAuthOauthCallbackFailed", data: {} })
    const { body } = await engine.ask(folder, "GET /provider")
    expect(body.connected).not.toContain("xai")
    server.close()
  })

  it("is refused where another program decides about the credentials", async () => {
    await using engine = await openEngine(xai("http://127.0.0.1:9"))
    vi.stubEnv("TESSARET_AUTH_CONTENT", "{}")
    const { status, body } = await begin(engine, engine.folder(), "xai")
    vi.unstubAllEnvs()
    expect(status).toBe(400)
    expect(body.data.message).toContain("Log in there")
  })
})
