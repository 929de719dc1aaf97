import { zhCN as calibration } from "./calibration/zhCN.ts"
import type { TranslationKey } from "./en.ts"
import { zhCN as projects } from "./projects/zhCN.ts"
import { zhCN as quick } from "./quick/zhCN.ts"
import { zhCN as settings } from "./settings/zhCN.ts"
import { zhCN as shell } from "./shell/zhCN.ts"
import { zhCN as templates } from "./templates/zhCN.ts"
import { zhCN as workflow } from "./workflow/zhCN.ts"

export const zhCN: Readonly<Record<TranslationKey, string>> = {
  ...shell,
  ...projects,
  ...settings,
  ...templates,
  ...workflow,
  ...quick,
  ...calibration,
}
