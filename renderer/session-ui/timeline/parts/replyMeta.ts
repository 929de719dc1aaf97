/*
 * Builds the line of details under an answer: agent, model, duration and a note if it was stopped,
 * joined by dots. Items without a value are empty strings and drop out at the end, so no separator
 * is left over. Anything but an assistant's message gives an empty line.
 */
import type { AssistantMessage, Message } from "@vantelo/engine/client/operations"
import type { useI18n } from "../../kit/I18n.tsx"
import type { SessionData } from "../data/Data.tsx"

type I18n = ReturnType<typeof useI18n>

export const isInterrupted = (message: Message | undefined): boolean =>
  message?.role === "assistant" && message.error?.name === "MessageAbortedError"

/**
 * A model that the provider list doesn't know is shown by its ID.
 */
const modelName = ({ providerID, modelID }: AssistantMessage, providers: SessionData["provider"]["all"]) =>
  providers[providerID]?.models[modelID]?.name ?? modelID

const durationOf = ({ time }: AssistantMessage, turnDurationMs: number | undefined) =>
  turnDurationMs ?? (time.completed === undefined ? NaN : time.completed - time.created)

const durationText = (milliseconds: number, { t, locale }: I18n) => {
  // Written as a negation to catch NaN too, which stands for an answer that isn't completed.
  if (!(milliseconds >= 0)) return ""
  // Rounded before it is split, so the seconds can't reach 60: 119600 ms become 120 s, thus 2
  // minutes and 0 seconds.
  const all = Math.round(milliseconds / 1000)
  // The format getter returns a bound function, so it can be taken off its object.
  const { format } = new Intl.NumberFormat(languageTag(locale()))
  if (all < 60) return t("ui.message.duration.seconds", { count: format(all) })
  const parts = { minutes: format(Math.floor(all / 60)), seconds: format(all % 60) }
  return t("ui.message.duration.minutesSeconds", parts)
}

/** Two of the interface's codes mean another language to the platform. */
const languageTag = (locale: string) => ({ br: "pt-BR", zht: "zh-Hant" })[locale] ?? locale

/** Who answered, with which model, how long it took, and whether it was stopped. */
export const replyMeta = (
  message: Message | undefined,
  providers: SessionData["provider"]["all"],
  turnDurationMs: number | undefined,
  i18n: I18n,
): string => {
  if (message?.role !== "assistant") return ""
  const agent = message.agent ?? ""
  const items = [
    agent.slice(0, 1).toUpperCase() + agent.slice(1),
    modelName(message, providers),
    durationText(durationOf(message, turnDurationMs), i18n),
    isInterrupted(message) ? i18n.t("ui.message.interrupted") : "",
  ]
  return items.filter((item) => item !== "").join(" · ")
}
