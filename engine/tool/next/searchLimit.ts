/** Everything that a search finds stays in the conversation. No model reads on so far: it searches for something else. */
export const MAX_RESULTS = 2000
