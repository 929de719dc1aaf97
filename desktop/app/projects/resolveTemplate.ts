import type { ProjectTemplateBinding, ProjectTemplateSelection } from "@vantelo/contracts/projectTemplate"
import type { TemplateAsset } from "@vantelo/contracts/templateAsset"
import type { TemplateWorkspace } from "./snapshotTemplateWorkspace.ts"

/** Where templates come from. A user template goes before a system template with the same key. */
export interface TemplateLookup {
  readonly findTemplate: (key: string) => Promise<TemplateAsset | undefined>
  /** Fails when the content isn't there any more. */
  readonly resolveTemplateWorkspace: (binding: ProjectTemplateBinding) => Promise<TemplateWorkspace>
}

export interface ResolvedTemplate {
  readonly binding: ProjectTemplateBinding
  readonly workspace: TemplateWorkspace
  /** The one for which its pages are drawn. A brand or a style fits any. */
  readonly canvasFormat: string | undefined
}

/** Finds the chosen template as the user saw it. Whatever has changed since is a failure. */
export const resolveTemplate = async (
  selection: ProjectTemplateSelection | undefined,
  runtimeVersion: string,
  templates: TemplateLookup | undefined,
): Promise<ResolvedTemplate | undefined> => {
  if (!selection) return undefined
  if (selection.runtimeVersion !== runtimeVersion || !templates) {
    throw new Error("Selected template runtime is unavailable")
  }
  const template = await templates.findTemplate(selection.key)
  if (template?.runtimeVersion !== selection.runtimeVersion) throw new Error("Selected template is unavailable")
  const binding = bind(selection, template)
  const workspace = await templates.resolveTemplateWorkspace(binding)
  if (binding.source === "user" && workspace.contentDigest !== binding.contentDigest) {
    throw new Error("Selected User Template content is unavailable")
  }
  return { binding, workspace, canvasFormat: template.canvasFormat }
}

const bind = (selection: ProjectTemplateSelection, template: TemplateAsset): ProjectTemplateBinding => {
  const { key, id, name, kind, runtimeVersion } = template
  const bound = { key, id, name, kind, runtimeVersion }
  if ((selection.source ?? "system") !== template.source) throw new Error("Selected template source is unavailable")
  if (template.source === "system") return { ...bound, source: "system" }
  if (selection.source !== "user" || selection.contentDigest !== template.contentDigest) {
    throw new Error("Selected User Template changed before Project creation")
  }
  if (template.status !== "PUBLISHED") throw new Error("Selected User Template is not available for new Projects")
  return { ...bound, source: "user", contentDigest: template.contentDigest }
}
