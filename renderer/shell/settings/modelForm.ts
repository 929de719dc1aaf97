import type { VanteloModelConnectionResult, VanteloModelSettings } from "@vantelo/contracts/modelSettings"

/** What the fields hold. A number field that is empty holds NaN. */
export interface ModelForm {
  readonly providerName: string
  readonly baseUrl: string
  readonly modelId: string
  readonly apiKey: string
  readonly contextLength: number
  readonly temperature: number
  readonly maxOutput: number
}

export const DEFAULT_FORM: ModelForm = {
  providerName: "",
  baseUrl: "",
  modelId: "",
  apiKey: "",
  contextLength: 128_000,
  temperature: 0.7,
  maxOutput: 16_000,
}

const storedFields = ["providerName", "baseUrl", "modelId", "contextLength", "temperature", "maxOutput"] as const

export const modelFormOf = (stored: VanteloModelSettings): ModelForm => ({
  ...(Object.fromEntries(storedFields.map((field) => [field, stored[field]])) as Omit<ModelForm, "apiKey">),
  apiKey: "",
})

/** What is sent. Without a key in it, the stored one stays. */
export const modelInputOf = ({ apiKey, ...fields }: ModelForm) => ({ ...fields, ...(apiKey && { apiKey }) })

export const isModelFormChanged = (form: ModelForm, stored: VanteloModelSettings | undefined): boolean => {
  if (form.apiKey) return true
  if (!stored) return [form.providerName, form.modelId, form.baseUrl].some(Boolean)
  return storedFields.some((field) => form[field] !== stored[field])
}

const originOf = (address: string) => URL.parse(address)?.origin

/** Whether the user has to enter a key. A key goes to nobody but the server that it was entered for. */
export const isKeyRequired = (form: ModelForm, stored: VanteloModelSettings | undefined): boolean =>
  !stored?.apiKeyConfigured || originOf(form.baseUrl) !== originOf(stored.baseUrl)

export type ModelResult =
  | "saved"
  | "applied"
  | "removed"
  | "error"
  | "no-key-store"
  | VanteloModelConnectionResult["status"]

const ERROR_RESULTS: ReadonlySet<ModelResult> = new Set([
  "error",
  "no-key-store",
  "unauthorized",
  "timeout",
  "incompatible-response",
  "model-not-found",
  "network-error",
])

export const toneOfResult = (result: ModelResult) => {
  if (ERROR_RESULTS.has(result)) return "danger"
  return result === "cancelled" ? "neutral" : "success"
}
