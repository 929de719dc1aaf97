/** Its models are asked through the user's login, not from here. */
import { ProviderID } from "../identifiers.ts"

export const id = ProviderID.make("github-copilot")
