/*
 * Makes the web search label and the session link for tool cards. An unknown provider gives the
 * plain label, and a missing ID or link builder gives no link.
 */
import type { useI18n } from "../../kit/I18n.tsx"

type Translate = ReturnType<typeof useI18n>["t"]

const providers: ReadonlyMap<unknown, string> = new Map([
  ["parallel", "Parallel"],
  ["exa", "Exa"],
])

export const webSearchProviderLabel = (provider: unknown, t: Translate): string => {
  const name = providers.get(provider)
  return name ? t("ui.tool.websearch.provider", { provider: name }) : t("ui.tool.websearch")
}

export const sessionLink = (id: string | undefined, href: ((id: string) => string) | undefined): string | undefined =>
  id ? href?.(id) : undefined
