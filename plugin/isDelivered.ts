import { VANTELO_EXPORT_PPTX_TOOL } from "@vantelo/desktop/lifecycle/tools/presentationTools"

interface Message {
  readonly parts: readonly {
    readonly type: string
    readonly tool?: string
    readonly state?: { readonly status: string }
  }[]
}

/** Whether the agent's last call has written the deck, and only its closing words are missing. */
export const isDelivered = (messages: readonly Message[]): boolean => {
  const call = messages.at(-1)?.parts.findLast(({ type }) => type === "tool")
  return call?.tool === VANTELO_EXPORT_PPTX_TOOL && call.state?.status === "completed"
}
