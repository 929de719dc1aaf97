import type * as ProviderV2 from "../../ProviderV2.ts"
import type * as Integration from "../integration/records.ts"

const keyHeaders = ["authorization", "api-key", "x-api-key", "x-goog-api-key"]

const isText = (value: unknown) => typeof value === "string" && value !== ""

/** Depending on the client package, configured keys end up in different places. */
const hasKey = ({ api, request }: ProviderV2.Info): boolean =>
  isText(request.body["apiKey"]) ||
  isText(api.settings?.["apiKey"]) ||
  Object.entries(request.headers).some(([name, value]) => value && keyHeaders.includes(name.toLowerCase()))

/** These log in with the machine's own account, and charge a project for it. */
const needsProject = ({ api }: ProviderV2.Info) =>
  api.type === "aisdk" && api.package.startsWith("@ai-sdk/google-vertex")

const needsNothing = (provider: ProviderV2.Info) =>
  !needsProject(provider) || isText(provider.request.body["project"]) || isText(provider.api.settings?.["project"])

export const integrationOf = ({ id, integrationID }: ProviderV2.Info): string => integrationID ?? id

/** Whether a provider would answer. `integration` is the provider's own, if somebody has registered it. */
export const isAvailable = (provider: ProviderV2.Info, integration: Integration.Info | undefined): boolean => {
  if (provider.disabled) return false
  if (hasKey(provider) || (integration && integration.connections.length > 0)) return true
  return !provider.integrationID && !integration && needsNothing(provider)
}
