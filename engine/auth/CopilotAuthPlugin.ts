/** People log in to GitHub Copilot with a code. Which models they have there, Copilot tells. */
import { Effect } from "effect"
import { type Answer, askProvider, userAgent } from "../foundation/login/askProvider.ts"
import { LoginError } from "../foundation/login/LoginError.ts"
import { conceal } from "../foundation/log/secrets.ts"
import { pollDeviceCode, type Progress } from "../foundation/login/pollDeviceCode.ts"
import type { PluginInput, ServerPlugin } from "../plugin/PluginHooks.ts"
import { normalizeHeaders } from "../provider/normalizeHeaders.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import { copilotFetch } from "./copilot/copilotFetch.ts"
import * as CopilotModels from "./copilot/CopilotModels.ts"
import { apiOf, enterpriseIn, promptsFor, siteOf } from "./copilot/deployments.ts"
import { isFollowUp, type SessionReader } from "./copilot/isFollowUp.ts"
import { anthropicPackage, copilotPackage } from "./copilot/remoteModel.ts"
import type { LoginSettings } from "./LoginSettings.ts"
import type { LoginTools, OauthLogin } from "./LoginTools.ts"

const provider = "github-copilot"

const apiVersion = { "X-GitHub-Api-Version": "2026-06-01" }

/** For small tasks such as titles, the preferred one first. */
const utilityModels = ["gpt-5.4-nano", "gpt-4.1", "gpt-4o", "gpt-4o-mini"]

/**
 * GitHub reports an unfinished login with a success status and an `error` field, so both are
 * looked at. A failed status ends the login whatever the body says, and so does an unknown error
 * such as `expired_token`.
 */
const progressOf = ({ ok, fields }: Answer): Effect.Effect<Progress<string>, LoginError> => {
  const { access_token: login, error, interval } = fields
  if (ok && typeof login === "string" && login) return Effect.succeed({ is: "done", login })
  // The interval that GitHub names goes along, so that the polling can slow down to it.
  if (ok && error === "slow_down") return Effect.succeed({ is: "too fast", interval })
  // An answer with neither a token nor an error counts as pending too, and the polling goes on.
  if (ok && (!error || error === "authorization_pending")) return Effect.succeed({ is: "pending" })
  return Effect.fail(new LoginError({ message: `GitHub has ended the login: ${String(error)}` }))
}

/**
 * Copies the models and sets the address and package of each, leaving the given record as it was.
 * It serves where Copilot's own list can't be had: without a login, or after a failed request.
 */
const fixed = (models: CopilotModels.Models, url: string): CopilotModels.Models =>
  Object.fromEntries(
    Object.entries(models).map(([key, model]) => [key, { ...model, api: { ...model.api, url, npm: copilotPackage } }]),
  )

/**
 * `includes` also accepts longer ids, so a provider called `github-copilot-enterprise` would count
 * as Copilot in the chat hooks.
 */
const copilotModelIn = (model: unknown): ProviderV1.Model | undefined => {
  const found = model as ProviderV1.Model
  return found.providerID.includes(provider) ? found : undefined
}

export const CopilotAuthPlugin =
  (tools: LoginTools, settings: LoginSettings["github"]): ServerPlugin =>
  ({ client }: PluginInput) => {
    const { clientID: client_id } = settings
    /** Those of the last list, with those that only the engine uses. */
    let models: CopilotModels.Models = {}

    // Asks for the codes at once, and returns the page and the code for the person together with
    // `finish`, which does the waiting when it is run.
    const begin = Effect.fnUntraced(function* (answers: Readonly<Record<string, string>>) {
      const enterpriseUrl = yield* Effect.try({
        try: () => enterpriseIn(answers),
        catch: (error) => error as LoginError,
      })
      const login = `${siteOf(settings, enterpriseUrl)}/login`
      const answer = yield* askProvider(`${login}/device/code`, { json: { client_id, scope: "read:user" } })
      const { device_code, user_code, verification_uri, interval, expires_in } = answer.fields
      // The fields come unchecked from the server. The three that the login can't do without must
      // be strings, while `interval` and `expires_in` go to `pollDeviceCode` as they are.
      if (!answer.ok || ![device_code, user_code, verification_uri].every((value) => typeof value === "string"))
        return yield* new LoginError({ message: "Failed to initiate device authorization" })
      const grant_type = "urn:ietf:params:oauth:grant-type:device_code"
      const json = { client_id, device_code, grant_type }
      // This is a description of one request and not a running one, so each time `pollDeviceCode`
      // runs it, GitHub is asked anew.
      const ask = Effect.flatMap(askProvider(`${login}/oauth/access_token`, { json }), progressOf)
      const finish = Effect.map(pollDeviceCode({ interval, expires_in }, ask), (token) => {
        conceal(token)
        // GitHub's one token fills both places, and no expiry is read from its answer. `list`
        // takes the token from `refresh`, so that field has to stay filled.
        const tokens = { refresh: token, access: token, expires: 0 }
        // Stored just for an enterprise login. `list` and the loader later derive the API's
        // address from it.
        return { type: "success" as const, ...tokens, ...(enterpriseUrl && { enterpriseUrl }) }
      })
      return { url: String(verification_uri), instructions: `Enter code: ${String(user_code)}`, finish }
    })

    const list = ({ options, models: known }: ProviderV1.Info, { refresh, enterpriseUrl }: OauthLogin) => {
      const url = apiOf(settings, enterpriseUrl)
      // Both sets pass through `normalizeHeaders` so that their names can match, and the login's
      // come second so that they win over configured ones.
      const headers = {
        ...normalizeHeaders(options["headers"] as Record<string, string> | undefined),
        ...normalizeHeaders({ authorization: `Bearer ${refresh}`, "user-agent": userAgent, ...apiVersion }),
      }
      // The fallback if the request fails. An undefined `pickerEnabled` tells the caller that
      // Copilot gave no choice, so nothing may be filtered out.
      const all = { models: fixed(known, url), pickerEnabled: undefined }
      return CopilotModels.get(url, headers, known).pipe(
        Effect.catch(({ message }) =>
          Effect.as(Effect.logWarning("the models of Copilot are those of the catalogue", { message }), all),
        ),
      )
    }

    const login = tools.loginWith({ label: "Login with GitHub Copilot", prompts: promptsFor(settings), begin })
    return {
      provider: {
        id: provider,
        models: async (record, { auth }) => {
          const info = record as ProviderV1.Info
          // Emptied before anything else, so that after a logout or a failed request no small
          // model is picked from an earlier list.
          models = {}
          if (auth?.type !== "oauth") return fixed(info.models, apiOf(settings))
          const { models: found, pickerEnabled } = await tools.run(list(info, auth))
          // After a failed request the catalogue's models are returned whole, and `models` stays
          // empty.
          if (!pickerEnabled) return found
          // Keeps the full list, as a utility model may be missing from the picker and still be
          // wanted by the small model hook. People get the filtered one below.
          models = found
          return Object.fromEntries(Object.entries(found).filter(([, { api }]) => pickerEnabled.has(api.id)))
        },
      },
      auth: {
        provider,
        methods: client_id ? [login.method] : [],
        loader: async (auth) => {
          if ((await auth())?.type !== "oauth") return undefined
          return { apiKey: "", fetch: copilotFetch(auth, ({ enterpriseUrl }) => apiOf(settings, enterpriseUrl)) }
        },
      },
      "chat.params": ({ model }, output) => {
        // The empty object lets `api` be undefined for models of other providers, and both
        // conditions below then fail.
        const { api } = copilotModelIn(model) ?? {}
        if (api?.id.includes("gpt")) output.maxOutputTokens = undefined
        if (api?.npm === anthropicPackage) output.options["toolStreaming"] = false
      },
      "chat.headers": async ({ model, agent, message }, { headers }) => {
        const { api } = copilotModelIn(model) ?? {}
        // Leaves requests to other providers without Copilot's headers.
        if (!api) return
        Object.assign(headers, apiVersion)
        if (agent === "title") headers["X-Interaction-Type"] = "agent-session-name-generation"
        if (api.npm === anthropicPackage) headers["anthropic-beta"] = "interleaved-thinking-2025-05-14"
        // Marks a request that carries on earlier work as the agent's own. The check is awaited,
        // so the headers are complete only when this hook's promise resolves.
        if (await isFollowUp(client as SessionReader | undefined, message)) headers["x-initiator"] = "agent"
      },
      "experimental.provider.small_model": ({ provider: record }, output) => {
        if ((record as ProviderV1.Info).id !== provider) return
        // The order of `utilityModels` decides: with `gpt-4.1` and `gpt-4o` in the list, `gpt-4.1`
        // is taken. If the list is empty or has none of them, the result is undefined.
        output.model = utilityModels.map((id) => models[id]).find(Boolean)
      },
      dispose: login.dispose,
    }
  }
