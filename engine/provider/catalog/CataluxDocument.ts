/** The public catalogue of models, as its service publishes it: providers by id, each with its models by id. */

/** Per million tokens. */
export interface Prices {
  readonly input: number
  readonly output: number
  readonly cache_read?: number
  readonly cache_write?: number
}

export interface Cost extends Prices {
  /** For requests whose context exceeds `size` tokens. */
  readonly tiers?: ReadonlyArray<Prices & { readonly tier: { readonly type: "context"; readonly size: number } }>
  readonly context_over_200k?: Prices
}

/** How reasoning can be controlled. An effort of null is no reasoning. */
export type ReasoningOption =
  | { readonly type: "effort"; readonly values: ReadonlyArray<string | null> }
  | { readonly type: "toggle" }
  | { readonly type: "budget_tokens"; readonly min?: number; readonly max?: number }

/** A way to use a model, offered as a model of its own. */
export interface Mode {
  readonly cost?: Cost
  readonly provider?: {
    readonly body?: Readonly<Record<string, unknown>>
    readonly headers?: Readonly<Record<string, string>>
  }
}

export interface Model {
  readonly id: string
  readonly name: string
  readonly family?: string
  /** Year, month and day. */
  readonly release_date?: string
  readonly attachment?: boolean
  readonly reasoning?: boolean
  readonly temperature?: boolean
  readonly tool_call?: boolean
  readonly reasoning_options?: ReadonlyArray<ReasoningOption>
  readonly interleaved?: boolean | string | { readonly field: string }
  readonly cost?: Cost
  /** In tokens. */
  readonly limit?: { readonly context: number; readonly input?: number; readonly output: number }
  readonly modalities?: { readonly input?: ReadonlyArray<string>; readonly output?: ReadonlyArray<string> }
  readonly experimental?: { readonly modes?: Readonly<Record<string, Mode>> }
  readonly status?: "alpha" | "beta" | "deprecated"
  /** Where this model differs from its provider. */
  readonly provider?: { readonly npm?: string; readonly api?: string }
}

export interface Provider {
  readonly id: string
  readonly name: string
  /** Variables that can hold the key. */
  readonly env?: ReadonlyArray<string>
  readonly api?: string
  /** The client package. */
  readonly npm?: string
  readonly models: Readonly<Record<string, Model>>
}

export type CataluxDocument = Readonly<Record<string, Provider>>
