import { createSignal, onSettled, Show, untrack } from "solid-js"
import { isChinese } from "../localisation/isChinese.ts"
import { Button } from "../session-ui/kit/Button.tsx"
import { createRendererFailureReport } from "./createRendererFailureReport.ts"

const english = {
  heading: "The interface cannot continue",
  explanation: "Your project files and saved progress remain on this device. Export diagnostics, then restart safely.",
  export: "Export diagnostics",
  exporting: "Exporting…",
  restart: "Restart Vantelo",
  exported: "Diagnostics saved.",
  failed: "Diagnostics could not be exported. Restart and try again.",
}

const chinese: typeof english = {
  heading: "界面暂时无法继续",
  explanation: "项目文件和已保存进度仍保留在本机。你可以先导出诊断信息，再安全重启应用。",
  export: "导出诊断信息",
  exporting: "正在导出…",
  restart: "重启 Vantelo",
  exported: "诊断信息已保存。",
  failed: "诊断信息导出失败，请直接重启后重试。",
}

interface RecoveryProps {
  readonly error: unknown
  readonly version: string | undefined
}

/**
 * Replaces the interface once it has failed. Its texts depend on nothing that could have caused the failure: not on the
 * translator, not on the stored choice.
 */
export function RendererRecoveryScreen(props: RecoveryProps) {
  const { api } = window
  const texts = isChinese(navigator.language) ? chinese : english
  const [status, setStatus] = createSignal<"idle" | "exporting" | "exported" | "failed">("idle")
  let panel!: HTMLElement
  let exporting = false

  onSettled(() => {
    panel.focus()
    const report = untrack(() =>
      createRendererFailureReport(props.error, { version: props.version, os: navigator.platform }),
    )
    void settled(() => api.recordFatalRendererError(report))
  })

  const exportDiagnostics = async () => {
    if (exporting) return
    exporting = true
    setStatus("exporting")
    setStatus((await settled(() => api.exportDebugLogs())) ? "exported" : "failed")
    exporting = false
  }
  const restart = async () => {
    await settled(() => api.killSidecar())
    api.relaunch()
  }

  return (
    <div class="recovery">
      <section ref={panel} class="recovery__slide" role="alert" tabindex="-1">
        <span class="recovery__sign" aria-hidden="true">
          !
        </span>
        <p class="recovery__product">Vantelo</p>
        <h1>{texts.heading}</h1>
        <p class="recovery__text">{texts.explanation}</p>
        <footer class="actions">
          <Button busy={status() === "exporting"} onClick={() => void exportDiagnostics()}>
            {status() === "exporting" ? texts.exporting : texts.export}
          </Button>
          <Button primary onClick={() => void restart()}>
            {texts.restart}
          </Button>
        </footer>
        <p class="recovery__status" data-tone={status() === "failed" ? "danger" : "success"}>
          <Show when={status() === "exported" || status() === "failed"}>
            {status() === "failed" ? texts.failed : texts.exported}
          </Show>
        </p>
      </section>
    </div>
  )
}

/** Whether something worked. On this screen a failure must never lead to another one. */
const settled = async (work: () => Promise<unknown>): Promise<boolean> => {
  try {
    await work()
    return true
  } catch {
    return false
  }
}
