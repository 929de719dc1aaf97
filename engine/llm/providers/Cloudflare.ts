/** Nobody is asked here: these names only tell its two services apart. */
import { ProviderID } from "../identifiers.ts"

export const aiGatewayID = ProviderID.make("cloudflare-ai-gateway")
export const workersAIID = ProviderID.make("cloudflare-workers-ai")
