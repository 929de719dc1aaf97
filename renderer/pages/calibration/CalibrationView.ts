import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import type { SettingsSection } from "../shared/SettingsRecoveryState.tsx"
import type { Calibration } from "./createCalibration.ts"

/** What every part of the page is given. */
export interface CalibrationView {
  readonly calibration: Calibration
  readonly workspace: DeliveryCalibrationWorkspace
  readonly t: VanteloTranslator
  readonly onOpenSettings: (section: SettingsSection) => void
}
