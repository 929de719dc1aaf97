/** Of the engine's client: what tells whether a person has written a message. */
export interface SessionReader {
  readonly session: {
    readonly message: (
      input: { readonly sessionID: string; readonly messageID: string },
      options: { readonly responseStyle: "data" },
    ) => Promise<{ readonly parts: ReadonlyArray<Part> } | undefined>
    readonly get: (
      input: { readonly sessionID: string },
      options: { readonly responseStyle: "data" },
    ) => Promise<{ readonly parentID?: string } | undefined>
  }
}

interface Part {
  readonly type: string
  readonly synthetic?: boolean
  readonly metadata?: Readonly<Record<string, unknown>>
}

const goesOn = ({ type, synthetic, metadata }: Part) =>
  type === "compaction" || (type === "text" && synthetic === true && metadata?.["compaction_continue"] === true)

/** Whether the engine has written the message by itself: after a summary, or to an agent that another one has started. */
export const isFollowUp = async (client: SessionReader | undefined, message: unknown): Promise<boolean> => {
  // An engine without a server has none.
  if (!client) return false
  const { session } = client
  const { sessionID, id: messageID } = message as { readonly sessionID: string; readonly id: string }
  const style = { responseStyle: "data" } as const
  const unknown = () => undefined
  const found = await session.message({ sessionID, messageID }, style).catch(unknown)
  if (found?.parts.some(goesOn)) return true
  return (await session.get({ sessionID }, style).catch(unknown))?.parentID !== undefined
}
