import * as z from "zod"
import { naturalNumber, nonEmptyString, timestampSchema, uuidSchema } from "./conventions.ts"
import { projectTemplateBindingSchema } from "./projectTemplate.ts"

/** A project is one deck that the user makes, with its folder, its state and its history. */

export const WORKFLOW_TYPE_VALUES = [
  "generate-pptx",
  "quick-generate",
  "beautify-pptx",
  "fill-native-pptx",
  "create-template",
] as const

/** What the project makes. */
export type WorkflowType = z.infer<typeof workflowTypeSchema>
export const workflowTypeSchema = z.enum(WORKFLOW_TYPE_VALUES)

export const PROJECT_STATUS_VALUES = [
  "CREATED",
  "IMPORTING",
  "ANALYZING",
  "WAITING_STRATEGY_CONFIRMATION",
  "WAITING_TEMPLATE_CONFIRMATION",
  "WAITING_SOLUTION_CONFIRMATION",
  "PREPARING_RESOURCES",
  "GENERATING",
  "QUALITY_CHECKING",
  "WAITING_MANUAL_RESOURCE",
  "READY_FOR_REVIEW",
  "EXPORTING",
  "COMPLETED",
  "PAUSED",
  "FAILED",
  "CANCELLED",
  "ARCHIVED",
  "ANALYZING_TEMPLATE",
  "MAPPING_CONTENT",
  "WAITING_FILL_PLAN_CONFIRMATION",
  "APPLYING_FILL_PLAN",
] as const

export type ProjectStatus = z.infer<typeof projectStatusSchema>
export const projectStatusSchema = z.enum(PROJECT_STATUS_VALUES)

export type ProjectFailure = z.infer<typeof projectFailureSchema>
export const projectFailureSchema = z.object({
  failedState: projectStatusSchema,
  /** The work that failed, such as "export-pptx", and the step of it, such as "fixed-runtime". */
  task: nonEmptyString,
  command: nonEmptyString,
  /** That of the child process, null if none was involved. */
  exitCode: z.int().nullable(),
  message: nonEmptyString,
  /** The status to which recovery returns the project. */
  recoveryState: projectStatusSchema,
  occurredAt: timestampSchema,
})

/** The fields of the project record without its rules, from which the views of a project take theirs. */
export const projectFieldsSchema = z.object({
  schemaVersion: z.literal(1),
  id: nonEmptyString,
  name: nonEmptyString,
  workflowType: workflowTypeSchema,
  status: projectStatusSchema,
  /** Grows by 1 with every change of status and every saved outline. Commands quote it to prove that they are current. */
  statusRevision: naturalNumber,
  sessionId: nonEmptyString.optional(),
  projectPath: nonEmptyString,
  canvasFormat: nonEmptyString,
  language: nonEmptyString,
  /** The slides that the finished deck will have; 0 until its workflow knows. */
  pageCount: naturalNumber,
  modelProvider: nonEmptyString.optional(),
  modelId: nonEmptyString.optional(),
  dazUrezidVersion: nonEmptyString,
  template: projectTemplateBindingSchema.optional(),
  latestExportId: nonEmptyString.optional(),
  failure: projectFailureSchema.optional(),
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
  archivedAt: timestampSchema.optional(),
  /** A deleted project keeps its data, but every channel treats it as missing. */
  deletedAt: timestampSchema.optional(),
})

const templateWorkflows: readonly WorkflowType[] = ["generate-pptx", "quick-generate"]

/** The project record, in `project.json` and in the projects table. */
export type ProjectSnapshot = z.infer<typeof projectSnapshotSchema>
export const projectSnapshotSchema = projectFieldsSchema
  .refine(({ status, failure }) => status !== "FAILED" || failure, {
    path: ["failure"],
    message: "FAILED projects require failure details",
  })
  .refine(({ status, archivedAt }) => status !== "ARCHIVED" || archivedAt !== undefined, {
    path: ["archivedAt"],
    message: "ARCHIVED projects require archivedAt",
  })
  .refine(({ template, workflowType }) => !template || templateWorkflows.includes(workflowType), {
    path: ["template"],
    message: "Templates require a generation workflow",
  })
  .refine(({ template, dazUrezidVersion }) => !template || template.runtimeVersion === dazUrezidVersion, {
    path: ["template", "runtimeVersion"],
    message: "Template runtime must match Project runtime",
  })

export type CreateProjectInput = z.infer<typeof createProjectInputSchema>
export const createProjectInputSchema = projectFieldsSchema.pick({
  id: true,
  name: true,
  workflowType: true,
  projectPath: true,
  canvasFormat: true,
  language: true,
  dazUrezidVersion: true,
  modelProvider: true,
  modelId: true,
  template: true,
})

/** One entry of a project's history. */
export type ProjectEvent = z.infer<typeof projectEventSchema>
export const projectEventSchema = z.strictObject({
  id: uuidSchema,
  projectId: nonEmptyString,
  sessionId: nonEmptyString.optional(),
  /** A dotted name, such as "project.status.changed". */
  eventType: nonEmptyString,
  stage: nonEmptyString.optional(),
  status: nonEmptyString.optional(),
  payload: z.record(z.string(), z.unknown()),
  createdAt: timestampSchema,
})
