import { createSignal, type Accessor } from "solid-js"
import type { CalibrationElementChange } from "@vantelo/contracts/calibrationCommands"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { CalibrationRecord } from "./createCalibrationRecord.ts"

/** How long a kind of change waits for more of the same, which then is one step to undo. */
const pauses: Partial<Record<CalibrationElementChange["kind"], number>> = { TEXT: 400, MOVE: 100 }

/** One change that does what both do, or nothing when they are two. */
const merge = (earlier: CalibrationElementChange, later: CalibrationElementChange) => {
  if (earlier.elementId !== later.elementId) return undefined
  if (earlier.kind === "TEXT" && later.kind === "TEXT") return later
  if (earlier.kind !== "MOVE" || later.kind !== "MOVE") return undefined
  return { ...later, dx: earlier.dx + later.dx, dy: earlier.dy + later.dy }
}

/** The element as it will be, before the application has answered. */
const expected = (element: EditableSvgElement, change: CalibrationElementChange): EditableSvgElement => {
  if (element.id !== change.elementId) return element
  if (change.kind === "MOVE") return { ...element, x: element.x + change.dx, y: element.y + change.dy }
  if (change.kind === "RESIZE") return { ...element, width: change.width, height: change.height }
  if (change.kind === "COLOR" && change.fill) return { ...element, fill: change.fill }
  return change.kind === "TEXT" && element.kind === "text" ? { ...element, text: change.value } : element
}

export interface DirectEdits {
  /** What can be edited on the focused page, with every change that the user has made by now. */
  readonly elements: Accessor<readonly EditableSvgElement[]>
  readonly change: (change: CalibrationElementChange) => void
  /** Sends what still waits for more. Settles when everything has been stored, or couldn't be. */
  readonly flush: () => Promise<unknown>
  /** Makes a version of all drafts, after what still waits. */
  readonly checkpoint: () => Promise<void>
}

export const createDirectEdits = (record: CalibrationRecord): DirectEdits => {
  const [unconfirmed, setUnconfirmed] = createSignal<readonly CalibrationElementChange[]>([])
  /** With the page that it was made on: another one may be in focus when it is sent. */
  let pending: { readonly change: CalibrationElementChange; readonly pageId: string } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const send = async (change: CalibrationElementChange, pageId: string) => {
    await record.run(({ project, calibrationVersion }) => ({
      type: "APPLY_ELEMENT_CHANGE",
      projectId: project.id,
      calibrationVersionId: calibrationVersion.id,
      pageId,
      change,
    }))
    setUnconfirmed((all) => all.filter((other) => other !== change))
  }
  const flush = () => {
    clearTimeout(timer)
    if (pending) void send(pending.change, pending.pageId)
    pending = undefined
    return record.settled()
  }
  const wait = (change: CalibrationElementChange) => {
    const pageId = record.current()?.focus.pageId
    if (pageId === undefined) return
    const merged = pending?.pageId === pageId ? merge(pending.change, change) : undefined
    if (!merged) void flush()
    const replaced = pending?.change
    pending = { change: merged ?? change, pageId }
    setUnconfirmed((all) => [...all.filter((other) => other !== replaced), merged ?? change])
    const pause = pauses[change.kind]
    if (pause === undefined) void flush()
    else {
      clearTimeout(timer)
      timer = setTimeout(() => void flush(), pause)
    }
  }
  const checkpointPage = () =>
    record.run(({ project, calibrationVersion, draft: { pageId } }) =>
      pageId === undefined
        ? undefined
        : { type: "CHECKPOINT_DRAFT", projectId: project.id, calibrationVersionId: calibrationVersion.id, pageId },
    )
  return {
    elements: () => {
      const elements = record.workspace()?.editing?.document.elements ?? []
      return unconfirmed().reduce<readonly EditableSvgElement[]>(
        (all, change) =>
          change.kind === "DELETE"
            ? all.filter(({ id }) => id !== change.elementId)
            : all.map((element) => expected(element, change)),
        elements,
      )
    },
    change: wait,
    flush,
    async checkpoint() {
      await flush()
      const pages = record.current()?.pages.length ?? 0
      // Accepting a proposal for the whole deck leaves a draft on every page.
      for (let page = 0; page < pages && !record.isUnsafe(); page++) {
        if ((await checkpointPage()) !== "done") return
      }
    },
  }
}
