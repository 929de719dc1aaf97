import type { Message, Part } from "@vantelo/engine/client/operations"

/** What the view of a part gets. Each reads what concerns it. */
export interface PartProps<Kind extends Part = Part> {
  readonly part: Kind
  readonly message?: Message | undefined
  readonly hideDetails?: boolean | undefined
  readonly defaultOpen?: boolean | undefined
  /** With its callback, for a caller who keeps the state of the card itself. */
  readonly toolOpen?: boolean | undefined
  readonly onToolOpenChange?: ((open: boolean) => void) | undefined
  readonly deferToolContent?: boolean | undefined
  readonly virtualizeDiff?: boolean | undefined
  readonly onContentRendered?: (() => void) | undefined
  /** Of the whole turn, in milliseconds. */
  readonly turnDurationMs?: number | undefined
  /** Which part of an answer can be copied: none if it is null, the last text if it is left out. */
  readonly showAssistantCopyPartID?: string | null | undefined
  readonly useV2Actions?: boolean | undefined
}
