import type { Agent, Part, Session } from "@vantelo/engine/client/operations"
import { untrack } from "solid-js"
import { createSimpleContext } from "../../kit/createSimpleContext.tsx"

/** What the views of a session read of the engine's records. */
export interface SessionData {
  readonly provider: {
    readonly all: Readonly<Record<string, { readonly models: Readonly<Record<string, { readonly name: string }>> }>>
  }
  /** By message. */
  readonly part: Readonly<Record<string, readonly Part[]>>
  /** The text of each part that is still growing. */
  readonly part_text_accum_delta: Readonly<Record<string, string>>
  readonly session: readonly Pick<Session, "id" | "parentID" | "title" | "time">[]
  readonly agent: readonly Pick<Agent, "name" | "color">[]
}

interface DataProps {
  readonly data: SessionData
  readonly directory: string
  readonly sessionID: string
  readonly onNavigateToSession?: ((sessionID: string) => void) | undefined
  readonly onSessionHref?: ((sessionID: string) => string) | undefined
}

export const { provider: DataProvider, use: useData } = createSimpleContext({
  name: "Data",
  init: (props: DataProps) => ({
    get store() {
      return props.data
    },
    get directory() {
      return props.directory
    },
    get sessionID() {
      return props.sessionID
    },
    /** Opens another session, such as that of a sub-agent. */
    navigateToSession: untrack(() => props.onNavigateToSession),
    sessionHref: untrack(() => props.onSessionHref),
  }),
})
