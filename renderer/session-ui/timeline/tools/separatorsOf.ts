import type { FileDiffMetadata } from "@pierre/diffs"

/** Only of a whole file it is known what stands between its changes. */
export const separatorsOf = ({ isPartial }: FileDiffMetadata) => (isPartial ? "simple" : "line-info-basic")
