import { join } from "node:path"
import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import { readIfThere } from "../../files/readIfThere.ts"
import { checkInstalledTemplateFidelity } from "../../runtime/templates/checkInstalledTemplateFidelity.ts"
import { PROJECT_FILE } from "../../storage/projectSnapshotFile.ts"
import { readConfirmedTemplateAdaptation } from "../adaptation/readConfirmedTemplateAdaptation.ts"
import { templateAdaptationViolation } from "../adaptation/templateAdaptationViolation.ts"
import { loadInstalledTemplateGenerationPlan } from "./loadInstalledTemplateGenerationPlan.ts"

/**
 * What a page lacks of its project's template. Where the user has said how closely it is to be followed, the page is compared
 * with the one on which it is built.
 */
export const checkTemplateFidelity = async (
  projectPath: string,
  generatedSvg: string,
): Promise<readonly QualityCheckIssue[]> => {
  const isProject = readIfThere(join(projectPath, PROJECT_FILE)) !== undefined
  if (!isProject || !(await readConfirmedTemplateAdaptation(projectPath))) {
    return checkInstalledTemplateFidelity(projectPath, generatedSvg)
  }
  const plan = await loadInstalledTemplateGenerationPlan({ projectPath }, roleOf(generatedSvg))
  if (!plan?.policy || plan.candidates.length === 0) return checkInstalledTemplateFidelity(projectPath, generatedSvg)
  const { policy, candidates, restyled } = plan
  const violation = templateAdaptationViolation(policy, candidates, generatedSvg, { restyled })
  if (!violation) return []
  const { message, place } = violation
  return [{ severity: "error", scope: "template-adaptation", message: place ? `${message}（${place}）` : message }]
}

const roleOf = (svg: string) => /data-pptx-page-role\s*=\s*["']([^"']*)["']/i.exec(svg)?.[1]?.toLowerCase() ?? ""
