/** A search without a limit may match every line of a disk. No model reads on so far, and the engine has to hold it all. */
export const MAX_RESULTS = 10_000
