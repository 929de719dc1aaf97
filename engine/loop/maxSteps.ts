/** Put into the model's mouth when its steps are used up, so that it ends the turn in words. */
const MAX_STEPS_PROMPT = [
  "I have reached the maximum number of steps for this task, and my tools are disabled until the user answers.",
  "I must not call any tool now. I end this turn with a text only, which says:",
  "- that the maximum number of steps was reached,",
  "- what I have done so far,",
  "- what is still to be done,",
  "- what I recommend to do next.",
].join("\n")

/** Ends the conversation of the last step. Many models refuse one in which they speak last. */
export const lastWords = [
  { role: "assistant", content: MAX_STEPS_PROMPT },
  { role: "user", content: "Please do so." },
] as const
