import type { UserTemplateStatus } from "@vantelo/contracts/userTemplateDraft"
import { keepWish } from "../pages/quick/storedBrief.ts"
import { createExampleBridge, type ExampleWorld } from "./exampleBridge.ts"
import { exampleDraft } from "./exampleDraft.ts"
import { exampleCalibrationStates } from "./exampleCalibrationStates.ts"
import { exampleProjects } from "./exampleProjects.ts"
import { exampleRuns } from "./exampleRuns.ts"
import { exampleRuntimes } from "./exampleSettings.ts"

/** What the address asks for, as JSON in its query. */
interface ExampleRequest {
  readonly world?: Partial<ExampleWorld>
  /** Without a model that writes decks. */
  readonly unconfigured?: boolean
  readonly runtime?: keyof typeof exampleRuntimes
  /** A template that somebody has begun. */
  readonly draft?: UserTemplateStatus
  /** Where the quick generation stands. */
  readonly run?: keyof ReturnType<typeof exampleRuns>
  readonly calibration?: keyof ReturnType<typeof exampleCalibrationStates>
  /** What somebody has written for the open project. */
  readonly brief?: string
  /** For the first projects. */
  readonly names?: readonly string[]
  /** Members such as "vanteloProjects.open" that fail, or never answer. */
  readonly failing?: readonly string[]
  readonly silent?: readonly string[]
}

const chinese = navigator.language.startsWith("zh")
const request = JSON.parse(new URLSearchParams(location.search).get("example") ?? "{}") as ExampleRequest

const api = createExampleBridge({
  projects: exampleProjects(chinese).map((project, index) => ({
    ...project,
    name: request.names?.[index] ?? project.name,
  })),
  runtime: exampleRuntimes[request.runtime ?? "ready"],
  drafts: request.draft ? [exampleDraft(request.draft)] : [],
  ...(request.unconfigured && { model: undefined }),
  ...(request.run && { run: exampleRuns(chinese)[request.run] }),
  chinese,
  ...(request.calibration && { calibration: exampleCalibrationStates(chinese)[request.calibration] }),
  ...request.world,
})

const replace = (path: string, member: () => Promise<never>) => {
  const [area, name] = path.split(".") as [string, string | undefined]
  const owner = name ? (api as unknown as Record<string, object>)[area]! : api
  Object.assign(owner, { [name ?? area]: member })
}
for (const path of request.failing ?? []) replace(path, () => Promise.reject(new Error("Example of a failure")))
for (const path of request.silent ?? []) replace(path, () => new Promise(() => {}))

Object.assign(window, { api })
if (request.brief && api.world.active) await keepWish(api.world.active.projectId, "brief", request.brief)
await import("../shell/main.tsx")
