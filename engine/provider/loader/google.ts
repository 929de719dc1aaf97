import { providerFetch } from "../../foundation/network/providerFetch.ts"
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
const authorizedFetch = (): typeof fetch => {
  const login = async () => {
    const { GoogleAuth } = await import("google-auth-library")
    return new GoogleAuth({ scopes: ["https://www.googleapis.com/auth/cloud-platform"] })
  }
  let auth: ReturnType<typeof login> | undefined
  return async (input, init) => {
    const token = await (await (auth ??= login())).getAccessToken()
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
    headers.set("Authorization", `Bearer ${token}`)
    return providerFetch(input, { ...init, headers })
  }
}

const getModel: GetModel = (client, id) => client.languageModel(id.trim())

const projectVariables = ["GOOGLE_CLOUD_PROJECT", "GCP_PROJECT", "GCLOUD_PROJECT"]
const locationVariables = ["GOOGLE_CLOUD_LOCATION", "VERTEX_LOCATION"]

export const googleVertex: Loader = ({ options }, { env }) => {
  const project = textOf(options["project"]) ?? firstOf(env, "GOOGLE_VERTEX_PROJECT", ...projectVariables)
  if (!project) return { autoload: false }
  const location = String(
    options["location"] || firstOf(env, "GOOGLE_VERTEX_LOCATION", ...locationVariables) || "us-central1",
  )
  return {
    autoload: true,
    options: { project, location, fetch: authorizedFetch() },
    getModel,
    vars: () => ({
      GOOGLE_VERTEX_PROJECT: project,
      GOOGLE_VERTEX_LOCATION: location,
      GOOGLE_VERTEX_ENDPOINT: location === "global" ? globalHost : `${location}-${globalHost}`,
    }),
  }
}

export const googleVertexAnthropic: Loader = (_, { env }) => {
  const project = firstOf(env, ...projectVariables)
  if (!project) return { autoload: false }
  const location = firstOf(env, ...locationVariables) ?? "global"
  const baseURL = googleVertexAnthropicBaseURL(project, location)
  return { autoload: true, options: { project, location, ...(baseURL && { baseURL }) }, getModel }
}
