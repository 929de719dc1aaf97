import type { ProjectSnapshot } from "../project.ts"
import type { ProjectTemplateBinding } from "../projectTemplate.ts"

export const exampleProject: ProjectSnapshot = {
  schemaVersion: 1,
  id: "7d0c4d6e-3c0f-4f3c-9a53-0d6a1f0f8e11",
  name: "Board meeting",
  workflowType: "generate-pptx",
  status: "CREATED",
  statusRevision: 0,
  projectPath: "/home/ada/vantelo/7d0c4d6e-3c0f-4f3c-9a53-0d6a1f0f8e11",
  canvasFormat: "ppt169",
  language: "en",
  pageCount: 0,
  dazUrezidVersion: "6.4.0",
  createdAt: "2026-03-01T09:00:00Z",
  updatedAt: "2026-03-01T09:00:00Z",
}

export const exampleBinding: ProjectTemplateBinding = {
  key: "library:deck:plain",
  id: "plain",
  name: "Plain",
  kind: "deck",
  runtimeVersion: "6.4.0",
  source: "system",
}
