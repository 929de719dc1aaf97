import { mkdir } from "node:fs/promises"
import { join } from "node:path"
import { write } from "../logs/runLog.ts"
import { getStore } from "../settings/getStore.ts"
import { FIRST_LAUNCH_ONBOARDING_COMPLETE_KEY } from "../settings/settingsKeys.ts"
import { userFolder } from "../system/userFolder.ts"

export const DEFAULT_PROJECT_DIR = "Default Project"

export const isFirstLaunchOnboardingPending = (): boolean => {
  const pending = getStore().get(FIRST_LAUNCH_ONBOARDING_COMPLETE_KEY) !== true
  write("onboarding", "first launch onboarding pending checked", { pending })
  return pending
}

/** Ends the onboarding, once. Answers the folder for a first project, or null if none was asked for. */
export const finishFirstLaunchOnboarding = async (createDefaultProject: boolean): Promise<string | null> => {
  if (!isFirstLaunchOnboardingPending()) {
    write("onboarding", "first launch onboarding already completed")
    return null
  }
  const defaultProject = createDefaultProject ? await makeDefaultProject() : null
  getStore().set(FIRST_LAUNCH_ONBOARDING_COMPLETE_KEY, true)
  write("onboarding", "first launch onboarding completed", { createDefaultProject, defaultProject })
  return defaultProject
}

const makeDefaultProject = async () => {
  const folder = join(await userFolder("documents"), DEFAULT_PROJECT_DIR)
  await mkdir(folder, { recursive: true })
  return folder
}
