/** Where GitHub logs people in and where its Copilot answers: the public service, or one of a company's own. */
import { LoginError } from "../../foundation/login/LoginError.ts"
import type { SelectPrompt, TextPrompt } from "../../plugin/PluginHooks.ts"
import type { LoginSettings } from "../LoginSettings.ts"

type Settings = LoginSettings["github"]

const example = "company.ghe.com"

export const normalizeDomain = (typed: string): string =>
  typed
    .trim()
    .replace(/^https?:\/\//i, "")
    .replace(/\/$/, "")

const mistakeIn = (typed: string): string | undefined => {
  if (!typed.trim()) return "URL or domain is required"
  const url = URL.parse(typed.includes("://") ? typed : `https://${typed}`)
  if (!url) return `Please enter a valid URL (e.g., ${example} or https://${example})`
  // What stands before an "@" looks like the server to which the token goes, and isn't.
  const isPlain = url.hostname && !url.username && !url.search && !url.hash
  return isPlain ? undefined : "Please enter a valid URL or domain"
}

export const promptsFor = ({ site }: Settings): ReadonlyArray<SelectPrompt | TextPrompt> => [
  {
    type: "select",
    key: "deploymentType",
    message: "Select GitHub deployment type",
    options: [
      { label: "GitHub.com", value: new URL(site).host, hint: "Public" },
      { label: "GitHub Enterprise", value: "enterprise", hint: "Data residency or self-hosted" },
    ],
  },
  {
    type: "text",
    key: "enterpriseUrl",
    message: "Enter your GitHub Enterprise URL or domain",
    placeholder: `${example} or https://${example}`,
    when: { key: "deploymentType", op: "eq", value: "enterprise" },
    validate: mistakeIn,
  },
]

/** Nothing for the public service. */
export const enterpriseIn = (answers: Readonly<Record<string, string>>): string | undefined => {
  if (answers["deploymentType"] !== "enterprise") return undefined
  const typed = answers["enterpriseUrl"] ?? ""
  const message = mistakeIn(typed)
  if (message) throw new LoginError({ message })
  return normalizeDomain(typed)
}

export const siteOf = ({ site }: Settings, enterprise?: string): string => (enterprise ? `https://${enterprise}` : site)

export const apiOf = ({ copilotAPI }: Settings, enterprise?: string): string =>
  enterprise ? `https://copilot-api.${enterprise}` : copilotAPI
