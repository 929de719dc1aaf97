import { createMemo, createSignal } from "solid-js"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand } from "@vantelo/contracts/calibrationCommands"
import type { DeliveryCalibrationUiService } from "../shared/deliveryCalibrationUiService.ts"
import { onPage } from "./onPage.ts"

/** Whether the application has stored what the canvas shows. */
export type SaveState = "clean" | "saving" | "saved" | "unsafe"

/** After so long without an edit somebody looks at the result, in milliseconds. */
const REST = 400

interface RecordOptions {
  readonly projectId: string
  readonly service: DeliveryCalibrationUiService
  readonly onUnsafeChange: (unsafe: boolean) => void
}

type CommandMaker = (workspace: DeliveryCalibrationWorkspace) => CalibrationCommand | undefined
type CommandResult = "done" | "failed" | undefined

/** Whether the page in focus has a larger picture than it had in the list, and each other page has one at all. */
const hasPictures = (
  { pages, focus: { pageId } }: DeliveryCalibrationWorkspace,
  earlier: DeliveryCalibrationWorkspace | undefined,
): boolean => {
  const known = earlier?.pages.find(({ id }) => id === pageId)?.previewUrl
  return pages.every(({ id, previewUrl }) => previewUrl && (id !== pageId || previewUrl !== known))
}

const storedState = ({ draft }: DeliveryCalibrationWorkspace): SaveState =>
  draft.status === "SAVED" ? "saved" : "clean"

export const createCalibrationRecord = ({ projectId, service, onUnsafeChange }: RecordOptions) => {
  const [answer, setAnswer] = createSignal<DeliveryCalibrationWorkspace>()
  const [page, setPage] = createSignal<string>()
  const [failed, setFailed] = createSignal(false)
  const [saveState, setSaveState] = createSignal<SaveState>("clean")
  const [refusal, setRefusal] = createSignal<string>()
  /** The deck as the application last told it, on the page that the user has chosen. */
  const workspace = createMemo(() => {
    const latest = answer()
    return latest && onPage(latest, page())
  })
  let answered: DeliveryCalibrationWorkspace | undefined
  let chosen: string | undefined
  let state: SaveState = "clean"
  let changes = 0
  let together = 0
  let rest: ReturnType<typeof setTimeout> | undefined
  let tail: Promise<CommandResult> = Promise.resolve(undefined)

  /** The same for what the page does: signals tell it a moment later. */
  const current = () => answered && onPage(answered, chosen)
  const isAway = () => chosen !== undefined && answered?.focus.pageId !== chosen
  const choose = (pageId: string | undefined) => {
    chosen = pageId
    setPage(pageId)
  }
  const save = (next: SaveState) => {
    state = next
    setSaveState(next)
    onUnsafeChange(next === "unsafe")
  }
  const show = (next: DeliveryCalibrationWorkspace) => {
    changes++
    answered = next
    setFailed(false)
    setAnswer(() => next)
    // Only the user turns pages: an answer that is about another one changes nothing of that.
    if (!next.pages.some(({ id }) => id === chosen)) choose(next.focus.pageId)
  }
  const accept = (next: DeliveryCalibrationWorkspace) => {
    show(next)
    if (together === 0) void follow()
  }
  const ask = async () => {
    const asked = changes
    const next = await service.load(projectId)
    // What a command has answered meanwhile is newer.
    if (asked !== changes) return undefined
    accept(next)
    return next
  }
  /** Rejects when the deck can't be read; then everything stays as it was. */
  const refresh = async () => {
    const next = await ask()
    if (next) save(storedState(next))
    return current()
  }
  /**
   * The first answers about a deck and about a page don't wait for pictures, nor that to an edit for what a check says of its
   * slide. Another answer brings them.
   */
  const complete = async () => {
    try {
      const isOvertaken = !(await ask())
      if (isOvertaken) completeAtRest()
    } catch (error) {
      console.error("calibration reload failed", error)
    }
  }
  /** Whoever goes on editing needs no check yet. */
  const completeAtRest = () => {
    clearTimeout(rest)
    rest = setTimeout(complete, REST)
  }
  /** Another window may have made a version since the page last heard of the deck, or decided about a proposal. */
  const hasNews = async ({ calibrationVersion, proposal }: DeliveryCalibrationWorkspace, tracked: boolean) => {
    const next = await service.load(projectId).catch(() => undefined)
    const isDecided = !tracked && next?.proposal && next.proposal.status !== proposal?.status
    if (!next || (next.calibrationVersion.id === calibrationVersion.id && !isDecided)) return false
    accept(next)
    // It may have left nothing to do.
    if (tracked) save(storedState(next))
    return true
  }
  const send = async (make: CommandMaker, tracked: boolean, isSecondTry = false): Promise<CommandResult> => {
    const latest = current()
    const command = latest && make(latest)
    if (!command) return undefined
    if (tracked) save("saving")
    try {
      const earlier = answered
      const next = await service.execute(command)
      if (command.type === "SET_FOCUS") {
        show(next)
        if (!hasPictures(next, earlier)) void complete()
      } else {
        accept(next)
        if (together === 0 || isAway()) completeAtRest()
      }
      if (tracked) save(next.draft.status === "CLEAN" ? "clean" : "saved")
      return "done"
    } catch (error) {
      if (!isSecondTry && (await hasNews(latest, tracked))) return send(make, tracked, true)
      console.error("calibration command failed", command.type, error)
      if (tracked) {
        setRefusal((error as Error).message)
        save("unsafe")
      }
      return "failed"
    }
  }
  /**
   * Sends one command after the other, each made from the newest record. Answers nothing when there was none to send or it
   * failed; a failure of a tracked one means that an edit may be lost.
   */
  const run = (make: CommandMaker, { tracked = true } = {}) => {
    tail = tail.then(() => send(make, tracked))
    return tail
  }
  /** Of several turns in a row only the last is told. */
  const follow = async () => {
    if (!isAway()) return undefined
    const focus = () => ({ panel: "PAGE" as const, pageId: chosen })
    const result = await run(() => (isAway() ? { type: "SET_FOCUS", projectId, focus: focus() } : undefined), {
      tracked: false,
    })
    if (result === "failed") choose(answered?.focus.pageId)
    return result
  }
  /** For commands about several pages: only after the last one the application hears again which page is in view. */
  const workTogether = async (work: () => Promise<unknown>) => {
    together++
    await work().finally(() => together--)
    return together === 0 && state !== "unsafe" ? follow() : undefined
  }
  return {
    workspace,
    current,
    failed,
    saveState,
    isUnsafe: () => state === "unsafe",
    /** The code with which the application refused to open the deck, or the last change that it was to store. */
    refusal,
    accept,
    refresh,
    async load() {
      setFailed(false)
      try {
        await refresh()
        void complete()
      } catch (error) {
        setRefusal((error as Error).message)
        setFailed(true)
      }
    },
    run,
    /** Settles when every command so far has. */
    settled: () => tail,
    /** Shows another page at once. The application follows after `leave`, unless that leaves an edit unsaved. */
    async turnTo(pageId: string, leave: () => Promise<unknown>) {
      choose(pageId)
      const result = await workTogether(leave)
      if (state === "unsafe") choose(answered?.focus.pageId)
      return result
    },
    together: workTogether,
    /** Whether the application hasn't followed yet. */
    turning: () => page() !== undefined && answer()?.focus.pageId !== page(),
  }
}

export type CalibrationRecord = ReturnType<typeof createCalibrationRecord>
