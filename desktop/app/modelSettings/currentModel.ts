import type { AgentEnvironment } from "../../lifecycle/agent/agentEnvironment.ts"
import type { ModelReference } from "../../lifecycle/agent/TessaretSessionAdapter.ts"

/**
 * The model that answers now, out of what the running engine was started with: it knows no other, and new settings start it
 * anew. Nothing where the user's own configuration of the engine decides.
 */
export const currentModel = ({ TESSARET_CONFIG_CONTENT: content }: AgentEnvironment): ModelReference | undefined => {
  const { model = "" } = JSON.parse(content ?? "{}") as { readonly model?: string }
  const [, providerID, modelID] = /^([^/]+)\/(.+)$/.exec(model) ?? []
  return providerID && modelID ? { providerID, modelID } : undefined
}
