import type { StrategistResult } from "@vantelo/contracts/confirmUi"
import type { ProjectSnapshot } from "@vantelo/contracts/project"

/** What the agent has read out of the sources. */
export interface PresentationStrategy {
  readonly audience: string
  readonly communicationIntent: string
  readonly audienceOutcome: string
  readonly coreMessage: string
  readonly deliveryContext: string
  readonly artifactAfterlife: string
}

export type Stage1Result = Extract<StrategistResult, { stage: "stage1" }>

export interface Stage2Choices {
  readonly pageCount: number
  /** How the confirmed templates apply, if there are some. */
  readonly application: { readonly value: string } | undefined
  /** Whether these templates have pages that slides can follow. */
  readonly hasPages: boolean
}

/** Writes the documents from which the confirmation UI asks its questions. */
export interface Recommendations {
  readonly templateOptions: (project: ProjectSnapshot, workspaceRoots: readonly string[]) => object
  readonly stage1: (project: ProjectSnapshot, strategy: PresentationStrategy) => object
  readonly stage2: (result: Stage1Result, choices: Stage2Choices) => object
}
