import { allDifferent, nonEmptyString, sha256Schema } from "@vantelo/contracts/conventions"
import { dazUrezidCapabilitySchema } from "@vantelo/contracts/runtimeStatus"
import * as z from "zod"

/** The record by which the application accepts a skill pack. What it says for readers only is dropped. */

const versionSchema = z.string().regex(/^\d+\.\d+\.\d+(?:-[A-Za-z0-9.-]+)?$/)

const relativePath = nonEmptyString.refine(
  (path) => !path.startsWith("/") && !path.split(/[/\\]/).includes(".."),
  "path must stay relative",
)

/** Scripts and documents on which the application relies, relative to the skill root. */
const contractSurfaceSchema = z.object({
  attribution_guard: relativePath,
  svg_quality_checker: relativePath,
  svg_to_pptx: relativePath,
  pptx_to_svg: relativePath.optional(),
  pptx_delivery_check: relativePath.optional(),
  svg_authoring_view: relativePath.optional(),
  confirm_ui_server: relativePath,
  confirm_ui_doc: relativePath,
  confirm_ui_endpoints: z.tuple([
    z.literal("/api/recommendations"),
    z.literal("/api/confirm"),
    z.literal("/api/health"),
    z.literal("/api/shutdown"),
  ]),
  confirm_ui_default_port: z.int().min(1).max(65_535),
})

const neededToEdit = ["pptx_to_svg", "pptx_delivery_check", "svg_authoring_view"] as const

export type DazUrezidVersion = z.infer<typeof runtimeVersionSchema>
export const runtimeVersionSchema = z
  .object({
    tag: nonEmptyString,
    commit: z.string().regex(/^[0-9a-f]{40}$/),
    tarball_sha256: sha256Schema,
    bundled: z.boolean(),
    bundled_path: relativePath,
    skill_entry: relativePath,
    python_requirements: relativePath,
    skill_file_manifest: relativePath,
    skill_file_manifest_sha256: sha256Schema,
    skill_tree_sha256: sha256Schema,
    python_lock: relativePath,
    python_lock_sha256: sha256Schema,
    development_python_locks: z
      .strictObject({ "macos-arm64": z.strictObject({ path: relativePath, sha256: sha256Schema }) })
      .optional(),
    contract_surface: contractSurfaceSchema,
    capabilities: z.array(dazUrezidCapabilitySchema).min(1).refine(allDifferent, "capabilities must be unique"),
  })
  .superRefine(({ capabilities, contract_surface: surface }, context) => {
    if (!capabilities.includes("edit-native-pptx")) return
    for (const field of neededToEdit.filter((field) => surface[field] === undefined)) {
      const message = `${field} is required for Edit Native PPTX`
      context.addIssue({ code: "custom", path: ["contract_surface", field], message })
    }
  })

export type DazUrezidManifest = z.infer<typeof dazUrezidManifestSchema>
export const dazUrezidManifestSchema = z
  .object({
    name: z.literal("daz-urezid"),
    default_version: versionSchema,
    repo: z.url(),
    license_file: z.literal("LICENSE"),
    required_subpath: z.literal("skills/daz-urezid"),
    install_root: nonEmptyString,
    bundled_root: relativePath,
    versions: z.record(versionSchema, runtimeVersionSchema),
  })
  .refine(({ default_version: version, versions }) => Object.hasOwn(versions, version), {
    path: ["default_version"],
    message: "default_version must identify a declared runtime",
  })
