/**
 * Under which names the engine is registered at providers, and where these log people in. A login without its name isn't
 * offered. The addresses are those of the public services.
 */
import { Config } from "effect"

const text = (name: string, otherwise = "") => Config.String(name).pipe(Config.withDefault(otherwise))

/** The parts of an address are put behind it. */
const address = (name: string, otherwise?: string) =>
  Config.map(text(name, otherwise), (url) => url.replace(/\/+$/, ""))

const openai = Config.all({
  clientID: text("TESSARET_OPENAI_CLIENT_ID"),
  issuer: address("TESSARET_OPENAI_ISSUER", "https://auth.openai.com"),
  codexEndpoint: address("TESSARET_OPENAI_CODEX_URL", "https://chatgpt.com/backend-api/codex/responses"),
  api: address("TESSARET_OPENAI_API_URL", "https://api.openai.com"),
})

const github = Config.all({
  clientID: text("TESSARET_GITHUB_CLIENT_ID"),
  site: address("TESSARET_GITHUB_URL", "https://github.com"),
  copilotAPI: address("TESSARET_COPILOT_API_URL", "https://api.githubcopilot.com"),
})

const digitalocean = Config.all({
  clientID: text("TESSARET_DIGITALOCEAN_CLIENT_ID"),
  authorize: address("TESSARET_DIGITALOCEAN_AUTHORIZE_URL", "https://cloud.digitalocean.com/v1/oauth/authorize"),
  api: address("TESSARET_DIGITALOCEAN_API_URL", "https://api.digitalocean.com"),
  inference: address("TESSARET_DIGITALOCEAN_INFERENCE_URL", "https://inference.do-ai.run/v1"),
})

const snowflake = Config.all({
  clientID: text("TESSARET_SNOWFLAKE_CLIENT_ID"),
  clientSecret: text("TESSARET_SNOWFLAKE_CLIENT_SECRET"),
  /** With the account in place of "{account}". */
  server: address("TESSARET_SNOWFLAKE_URL", "https://{account}.snowflakecomputing.com"),
  api: address("TESSARET_SNOWFLAKE_API_URL", "https://{account}.snowflakecomputing.com"),
})

const xai = Config.all({
  clientID: text("TESSARET_XAI_CLIENT_ID"),
  /** xAI tells them, and the scope, to whom it registers. */
  deviceAuthorization: address("TESSARET_XAI_DEVICE_URL"),
  token: address("TESSARET_XAI_TOKEN_URL"),
  scope: text("TESSARET_XAI_SCOPE"),
  api: address("TESSARET_XAI_API_URL", "https://api.x.ai"),
})

/** The hosted service that belongs to the engine. Without a server, nobody can log in there. */
const hosted = Config.all({
  server: address("TESSARET_HOSTED_URL"),
  /** Where its own models answer, if that is another server. */
  models: address("TESSARET_HOSTED_MODELS_URL"),
})

export const loginSettings = Config.all({ openai, github, digitalocean, snowflake, xai, hosted })

export type LoginSettings = Config.Success<typeof loginSettings>
