/** Characters with the inline style that they are drawn in. */
export type CodeToken = readonly [text: string, style: string]

/** A piece of a text that is rendered by itself. */
export interface ProjectedBlock {
  /** As it stands in the text. */
  readonly raw: string
  /** What is rendered: markdown, or the code itself. */
  readonly src: string
  /** "full" is the whole text, "live" its unfinished end, "code" a fenced block, and "block" anything else. */
  readonly mode: "full" | "live" | "code" | "block"
  readonly language?: string
  /** Whether the fence of code has been closed. */
  readonly complete?: boolean
}

export interface MarkdownProjection {
  readonly text: string
  readonly blocks: readonly ProjectedBlock[]
}

export type WorkerRequest =
  | { readonly type: "parse"; readonly id: number; readonly text: string }
  | ProjectRequest
  | HighlightRequest
  | { readonly type: "dispose"; readonly key: string }

export interface ProjectRequest {
  readonly type: "project"
  readonly id: number
  readonly key: string
  readonly text: string
  /** Whether the text is still growing. */
  readonly live: boolean
}

export interface HighlightRequest {
  readonly type: "highlight"
  readonly id: number
  readonly key: string
  readonly text: string
  readonly language: string
  readonly complete: boolean
}

/** Holds what is new since the key's last answer, or everything if it is a reset. */
export interface HighlightResponse {
  readonly type: "highlight"
  readonly id: number
  readonly key: string
  readonly reset: boolean
  readonly language: string
  /** Will not change any more. */
  readonly stable: readonly CodeToken[]
  /** The rest of the text, as it looks for now. */
  readonly unstable: readonly CodeToken[]
}

export type WorkerResponse =
  | { readonly type: "parse"; readonly id: number; readonly html: string }
  | { readonly type: "project"; readonly id: number; readonly key: string; readonly projection: MarkdownProjection }
  | HighlightResponse
  | { readonly type: "error"; readonly id: number; readonly key?: string; readonly message: string }
  | { readonly type: "superseded"; readonly id: number; readonly key?: string }
