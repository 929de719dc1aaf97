import type { VanteloModelSettings } from "@vantelo/contracts/modelSettings"
import type { VanteloRuntimeStatus } from "@vantelo/contracts/runtimeStatus"

export const exampleModel: VanteloModelSettings = {
  providerName: "Northwind AI",
  modelId: "northwind/composer-2",
  baseUrl: "https://api.northwind.example/v1",
  contextLength: 200_000,
  temperature: 0.7,
  maxOutput: 32_000,
  configured: true,
  apiKeyConfigured: true,
  restartRequired: false,
}

const checked = { canRetry: true, restartRequired: false, checkedAt: "2026-11-17T14:30:00Z" }

const ready: VanteloRuntimeStatus = {
  ...checked,
  state: "ready",
  components: [
    { component: "python", state: "ready", version: "3.12.8" },
    { component: "daz-urezid", state: "ready", version: "4.2.0" },
  ],
}

export const exampleRuntimes = {
  ready,
  repaired: { ...ready, restartRequired: true },
  broken: {
    ...checked,
    state: "unavailable",
    components: [
      { component: "python", state: "ready", version: "3.12.8" },
      { component: "daz-urezid", state: "unavailable", failureCode: "CORRUPT_RUNTIME" },
    ],
  },
  missing: {
    ...checked,
    state: "unavailable",
    components: [
      { component: "python", state: "unavailable", failureCode: "UNKNOWN" },
      { component: "daz-urezid", state: "unavailable", failureCode: "UNKNOWN" },
    ],
  },
  unsupported: {
    ...checked,
    canRetry: false,
    state: "unsupported",
    components: [
      { component: "python", state: "unsupported", failureCode: "UNSUPPORTED_PLATFORM" },
      { component: "daz-urezid", state: "unsupported", failureCode: "UNSUPPORTED_PLATFORM" },
    ],
  },
} as const satisfies Readonly<Record<string, VanteloRuntimeStatus>>
