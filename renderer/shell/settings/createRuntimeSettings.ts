import { createSignal } from "solid-js"
import type { VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "../../pages/shared/answers.ts"
import { createActions } from "../../pages/shared/createActions.ts"
import { createLoader } from "../../pages/shared/createLoader.ts"

interface RuntimeSettingsOptions {
  readonly workspaces: VanteloWorkspaces
  readonly exportDebugLogs: () => Promise<string>
}

const fileNameOf = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path

/** The state of the presentation runtime, and what helps when it isn't ready. */
export const createRuntimeSettings = (props: RuntimeSettingsOptions) => {
  const loader = createLoader(async () => (await requireData(props.workspaces.getRuntimeStatus())).runtime)
  const { running, createAction } = createActions<"testing" | "exporting">()
  const [failed, setFailed] = createSignal(false)
  const [exported, setExported] = createSignal<string>()

  const createRuntimeAction = (name: "testing" | "exporting", work: () => Promise<void>) =>
    createAction(name, async () => {
      setFailed(false)
      setExported(undefined)
      await work().catch(() => setFailed(true))
    })
  const test = createRuntimeAction("testing", async () => {
    await requireData(props.workspaces.runRuntimeSelfTest())
    await loader.reload()
  })
  const exportLogs = createRuntimeAction("exporting", async () => {
    setExported(fileNameOf(await props.exportDebugLogs()))
  })

  return {
    status: loader.value,
    loading: loader.loading,
    loadFailed: loader.failed,
    reload: loader.reload,
    running,
    failed,
    /** The name of the file that the logs were written to. */
    exported,
    test,
    exportLogs,
  }
}
