import type { Component } from "solid-js"
import type { ToolStatus } from "./isPending.ts"

/** As the model wrote it, so any field may hold anything. */
export type ToolInput = Readonly<Record<string, unknown>>

/** What the card of a tool gets of a call. */
export interface ToolRendererProps {
  readonly tool: string
  readonly input: ToolInput
  readonly metadata: ToolInput
  readonly output?: string | undefined
  readonly status?: ToolStatus | undefined
  readonly sessionID?: string | undefined
  readonly hideDetails?: boolean | undefined
  readonly defaultOpen?: boolean | undefined
  /** Given by a caller who keeps the state itself. */
  readonly open?: boolean | undefined
  readonly onOpenChange?: ((open: boolean) => void) | undefined
  /** Whether what is costly to build waits until it is seen. It does unless this is false. */
  readonly deferContent?: boolean | undefined
  readonly virtualizeDiff?: boolean | undefined
  readonly onContentRendered?: (() => void) | undefined
}

interface Registration {
  readonly name: string
  readonly render: Component<ToolRendererProps>
}

const registrations = new Map<string, Registration>()

/** The engine has other names for two of its tools. */
const aliases: ReadonlyMap<string, string> = new Map([
  ["apply_patch", "patch"],
  ["bash", "shell"],
])

/** The cards of tools, by their names. */
export const ToolRegistry = {
  register: (registration: Registration): Registration => {
    registrations.set(registration.name, registration)
    return registration
  },
  render: (name: string): Component<ToolRendererProps> | undefined =>
    registrations.get(aliases.get(name) ?? name)?.render,
}
