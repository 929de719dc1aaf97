import type { CodeToken, HighlightResponse } from "./messages.ts"

/** What is known of a code block's colours while it grows. */
export interface HighlightState {
  /** Of the answer that was merged last. */
  readonly id: number
  /** Rises when everything has to be drawn anew. */
  readonly generation: number
  readonly language: string
  readonly stable: readonly CodeToken[]
  readonly unstable: readonly CodeToken[]
}

export const applyMarkdownWorkerResponse = (
  state: HighlightState | undefined,
  { id, language, reset, stable, unstable }: HighlightResponse,
): HighlightState => {
  if (state && id <= state.id) return state
  const { generation = 0, stable: known = [] } = state ?? {}
  return {
    id,
    language,
    generation: generation + (reset ? 1 : 0),
    stable: reset ? stable : [...known, ...stable],
    unstable,
  }
}

/** Whether nothing will follow after this answer. */
export const shouldReleaseMarkdownWorkerState = (complete: boolean, latestId: number | undefined, id: number) =>
  complete && latestId === id
