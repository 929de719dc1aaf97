import { deckRefusals } from "@vantelo/contracts/deckRefusals"

const explained = [...deckRefusals, "DISK_FULL", "MODEL_REFUSED", "MODEL_NETWORK_ERROR", "RUNTIME_UNAVAILABLE"] as const

/** What people read of something that they asked for in vain, if they can do something about it. */
export const explainedFailure = (code: string) => {
  const known = explained.find((each) => each === code)
  return known && (`workflow.failure.${known}` as const)
}
