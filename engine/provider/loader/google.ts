import type { Variables } from "../../foundation/instance/Env.ts"
import { providerFetch } from "../../foundation/network/providerFetch.ts"
import type { ClientOptions } from "../client/Client.ts"
import type { GetModel } from "../registry/RegistryState.ts"
import { firstOf, type Loader, textOf } from "./Loader.ts"

const globalHost = "aiplatform.googleapis.com"

/** Claude has an address of its own where several regions serve it together. */
export const googleVertexAnthropicBaseURL = (
  project: string | undefined,
  location: string | undefined,
): string | undefined => {
  if (!project || (location !== "eu" && location !== "us")) return undefined
  const host = `aiplatform.${location}.rep.googleapis.com`
  return `https://${host}/v1/projects/${project}/locations/${location}/publishers/anthropic/models`
}

/** Sends requests with a token of the machine's own Google account. */
export const authorizedFetch = (inner: typeof fetch = providerFetch): typeof fetch => {
  const login = async () => {
    const { GoogleAuth } = await import("google-auth-library")
    return new GoogleAuth({ scopes: ["https://www.googleapis.com/auth/cloud-platform"] })
  }
  let auth: ReturnType<typeof login> | undefined
  return async (input, init) => {
    const token = await (await (auth ??= login())).getAccessToken()
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
    headers.set("Authorization", `Bearer ${token}`)
    return inner(input, { ...init, headers })
  }
}

const getModel: GetModel = (client, id) => client.languageModel(id.trim())

const projectVariables = ["GOOGLE_CLOUD_PROJECT", "GCP_PROJECT", "GCLOUD_PROJECT"]
const locationVariables = ["GOOGLE_CLOUD_LOCATION", "VERTEX_LOCATION"]

export interface Place {
  readonly project: string | undefined
  readonly location: string
}

/** Where the models run, and who pays. */
export const vertexPlace = ({ project, location }: ClientOptions, env: Variables): Place => ({
  project: textOf(project) ?? firstOf(env, "GOOGLE_VERTEX_PROJECT", ...projectVariables),
  location: String(location || firstOf(env, "GOOGLE_VERTEX_LOCATION", ...locationVariables) || "us-central1"),
})

export const anthropicPlace = ({ project, location }: ClientOptions, env: Variables): Place => ({
  project: textOf(project) ?? firstOf(env, ...projectVariables),
  location: textOf(location) ?? firstOf(env, ...locationVariables) ?? "global",
})

/** For the placeholders in its address. */
export const vertexValues = ({ project, location }: Place): Readonly<Record<string, string>> => ({
  ...(project && { GOOGLE_VERTEX_PROJECT: project }),
  GOOGLE_VERTEX_LOCATION: location,
  GOOGLE_VERTEX_ENDPOINT: location === "global" ? globalHost : `${location}-${globalHost}`,
})

export const googleVertex: Loader = ({ options }, { env }) => {
  const place = vertexPlace(options, env)
  if (!place.project) return { autoload: false }
  return {
    autoload: true,
    options: { ...place, fetch: authorizedFetch() },
    getModel,
    vars: () => vertexValues(place),
  }
}

export const googleVertexAnthropic: Loader = (_, { env }) => {
  const { project, location } = anthropicPlace({}, env)
  if (!project) return { autoload: false }
  const baseURL = googleVertexAnthropicBaseURL(project, location)
  return { autoload: true, options: { project, location, ...(baseURL && { baseURL }) }, getModel }
}
