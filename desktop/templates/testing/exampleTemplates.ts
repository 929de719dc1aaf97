import type { UserTemplateAsset } from "@vantelo/contracts/templateAsset"
import type { UserTemplateDraft } from "@vantelo/contracts/userTemplateDraft"

const time = "2026-03-01T09:00:00.000Z"

export const exampleTemplate = (fields: Partial<UserTemplateAsset> = {}): UserTemplateAsset => ({
  schemaVersion: 1,
  key: "user:one",
  id: "one",
  name: "Quarterly",
  kind: "deck",
  source: "user",
  summary: "",
  runtimeVersion: "6.4.0",
  keywords: [],
  pageTypes: [],
  status: "PUBLISHED",
  contentDigest: "a".repeat(64),
  createdAt: time,
  updatedAt: time,
  ...fields,
})

export const exampleDraft = (fields: Partial<UserTemplateDraft> = {}): UserTemplateDraft => ({
  schemaVersion: 1,
  id: "one",
  operation: "create",
  status: "GENERATING",
  runtimeVersion: "6.4.0",
  warnings: [],
  recommendation: { kind: "deck", title: "Deck template", rationale: "It has slides", evidence: [] },
  createdAt: time,
  updatedAt: time,
  ...fields,
})
