import type { UserTemplateDraft, UserTemplateStatus } from "@vantelo/contracts/userTemplateDraft"

/** A template on which somebody is at work. */
export const exampleDraft = (status: UserTemplateStatus): UserTemplateDraft => ({
  schemaVersion: 1,
  id: "template-1",
  operation: "create",
  status,
  runtimeVersion: "4.2.0",
  executionStatus: "RUNNING",
  warnings: [],
  createdAt: "2026-11-17T14:00:00Z",
  updatedAt: "2026-11-17T14:30:00Z",
})
