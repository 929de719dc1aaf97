import { createSignal, type Accessor } from "solid-js"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand } from "@vantelo/contracts/calibrationCommands"
import type { DeliveryCalibrationUiService } from "../shared/deliveryCalibrationUiService.ts"

/** Whether the application has stored what the canvas shows. */
export type SaveState = "clean" | "saving" | "saved" | "unsafe"

interface RecordOptions {
  readonly projectId: string
  readonly service: DeliveryCalibrationUiService
  readonly onUnsafeChange: (unsafe: boolean) => void
}

export interface CalibrationRecord {
  /** The deck as the application last told it, for what the page shows. */
  readonly workspace: Accessor<DeliveryCalibrationWorkspace | undefined>
  /** The same for what the page does: signals tell it a moment later. */
  readonly current: () => DeliveryCalibrationWorkspace | undefined
  readonly failed: Accessor<boolean>
  readonly saveState: Accessor<SaveState>
  readonly isUnsafe: () => boolean
  readonly load: () => Promise<void>
  /** Rejects when the deck can't be read; then everything stays as it was. */
  readonly refresh: () => Promise<DeliveryCalibrationWorkspace | undefined>
  readonly accept: (workspace: DeliveryCalibrationWorkspace) => void
  /**
   * Sends one command after the other, each made from the newest record. Answers nothing when there was none to send or it
   * failed; a failure of a tracked one means that an edit may be lost.
   */
  readonly run: (command: CommandMaker, options?: { readonly tracked?: boolean }) => Promise<CommandResult>
  /** Settles when every command so far has. */
  readonly settled: () => Promise<CommandResult>
}

type CommandMaker = (workspace: DeliveryCalibrationWorkspace) => CalibrationCommand | undefined
type CommandResult = "done" | "failed" | undefined

const storedState = ({ draft }: DeliveryCalibrationWorkspace): SaveState =>
  draft.status === "SAVED" ? "saved" : "clean"

export const createCalibrationRecord = ({ projectId, service, onUnsafeChange }: RecordOptions): CalibrationRecord => {
  const [workspace, setWorkspace] = createSignal<DeliveryCalibrationWorkspace>()
  const [failed, setFailed] = createSignal(false)
  const [saveState, setSaveState] = createSignal<SaveState>("clean")
  let current: DeliveryCalibrationWorkspace | undefined
  let state: SaveState = "clean"
  let changes = 0
  let tail: Promise<CommandResult> = Promise.resolve(undefined)

  const save = (next: SaveState) => {
    state = next
    setSaveState(next)
    onUnsafeChange(next === "unsafe")
  }
  const accept = (next: DeliveryCalibrationWorkspace) => {
    changes++
    current = next
    setFailed(false)
    setWorkspace(() => next)
  }
  const refresh = async () => {
    const asked = changes
    const next = await service.load(projectId)
    // What a command has answered meanwhile is newer.
    if (asked === changes) {
      accept(next)
      save(storedState(next))
    }
    return current
  }
  const send = async (make: CommandMaker, tracked: boolean): Promise<CommandResult> => {
    const command = current && make(current)
    if (!command) return undefined
    if (tracked) save("saving")
    try {
      const next = await service.execute(command)
      accept(next)
      if (tracked) save(next.draft.status === "CLEAN" ? "clean" : "saved")
      return "done"
    } catch (error) {
      console.error("calibration command failed", command.type, error)
      if (tracked) save("unsafe")
      return "failed"
    }
  }
  return {
    workspace,
    current: () => current,
    failed,
    saveState,
    isUnsafe: () => state === "unsafe",
    accept,
    refresh,
    async load() {
      setFailed(false)
      try {
        await refresh()
      } catch {
        setFailed(true)
      }
    },
    run: (make, { tracked = true } = {}) => (tail = tail.then(() => send(make, tracked))),
    settled: () => tail,
  }
}
