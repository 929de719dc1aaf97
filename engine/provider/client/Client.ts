import type { LanguageModel } from "ai"

/** A model as the SDK calls it. */
export type Language = Exclude<LanguageModel, string>

type Choose = (modelID: string, options?: object) => Language

/** What the client package of a provider makes. Each offers some of these; a few are functions themselves. */
export interface Client {
  readonly languageModel: Choose
  readonly chat?: Choose
  readonly responses?: Choose
  readonly messages?: Choose
  /** GitLab only. */
  readonly workflowChat?: Choose
  readonly agenticChat?: Choose
}

export type ClientOptions = Readonly<Record<string, unknown>>

export type MakeClient = (options: ClientOptions) => Client
