/** Claude refuses ids with other characters, as other models give them: "functions.save:0". */
export const claudeToolCallId = (id: string): string => id.replace(/[^A-Za-z0-9_-]/g, "_")
