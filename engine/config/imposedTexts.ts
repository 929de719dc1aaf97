/** Configuration that isn't the user's own: from the host process, the organisation and the machine's administrators. */
import { Effect } from "effect"
import { dirname } from "node:path"
import { Flag } from "../foundation/environment/Flag.ts"
import { setOwnVariable } from "../foundation/environment/sharedEnvironment.ts"
import { conceal } from "../foundation/log/secrets.ts"
import * as Account from "./Account.ts"
import type { TextLayer } from "./ConfigLayer.ts"
import * as ConfigManaged from "./ConfigManaged.ts"
import { waitFor } from "./Patience.ts"

export const inlineText = (directory: string): TextLayer | undefined => {
  const source = "TESSARET_CONFIG_CONTENT"
  const text = process.env[source]
  return text ? { text, source, dir: directory } : undefined
}

/** The switches in the environment, as a document. */
export const switchesText = (directory: string): TextLayer | undefined => {
  const { TESSARET_PERMISSION: permission, TESSARET_DISABLE_AUTOCOMPACT, TESSARET_DISABLE_PRUNE } = Flag
  const compaction = {
    ...(TESSARET_DISABLE_AUTOCOMPACT && { auto: false }),
    ...(TESSARET_DISABLE_PRUNE && { prune: false }),
  }
  const members = [
    ...(permission ? [`"permission": ${permission}`] : []),
    ...(Object.keys(compaction).length > 0 ? [`"compaction": ${JSON.stringify(compaction)}`] : []),
  ]
  return members.length > 0 ? { text: `{${members.join()}}`, source: "environment", dir: directory } : undefined
}

const activeOrganisation = Effect.gen(function* () {
  const accounts = yield* Account.Service
  const account = yield* Effect.orElseSucceed(accounts.active(), () => undefined)
  if (!account?.active_org_id) return undefined
  const { id, url, active_org_id } = account
  const answers = Effect.all([accounts.config(id, active_org_id), accounts.token(id)], { concurrency: 2 })
  return yield* answers.pipe(
    waitFor(url),
    Effect.map(([config, token]) => ({ url, config, token })),
    Effect.tapError((error) => Effect.logDebug("failed to fetch remote account config", { error: error.message })),
    Effect.orElseSucceed(() => undefined),
  )
})

/** Holds the token of the account. */
export const tokenVariable = "TESSARET_CONSOLE_TOKEN"

/** Configuration and plugins reach the account's server with the token. What an agent runs doesn't get it. */
export const organisationText = Effect.gen(function* () {
  const { url, config, token } = (yield* activeOrganisation) ?? {}
  if (token) {
    conceal(token)
    setOwnVariable(tokenVariable, token)
  }
  const source = `${url}/api/config`
  const text: TextLayer | undefined = config && { text: JSON.stringify(config), source, dir: dirname(source) }
  return { token, text }
})

export const preferencesText = Effect.gen(function* () {
  const preferences = yield* Effect.promise(ConfigManaged.readManagedPreferences)
  return preferences && ({ ...preferences, dir: dirname(preferences.source) } satisfies TextLayer)
})
