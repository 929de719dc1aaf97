import { createMemo, createSignal } from "solid-js"
import type { CalibrationElementChange } from "@vantelo/contracts/calibrationCommands"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { CalibrationRecord } from "./createCalibrationRecord.ts"
import { expectedElements } from "./expectedElements.ts"

type ChangeOf<Kind extends CalibrationElementChange["kind"]> = Extract<CalibrationElementChange, { kind: Kind }>

/** How long a kind of change waits for more of the same, which then is one step to undo. */
const pauses: Partial<Record<CalibrationElementChange["kind"], number>> = {
  TEXT: 400,
  MOVE: 100,
  RESIZE: 100,
  COLOR: 100,
}

/** A key that is held comes again only after a while, and its release may never be heard of. */
const longestHold = 1000

/** One change that does what both do, or nothing when they are two. */
const merge = (earlier: CalibrationElementChange, later: CalibrationElementChange) => {
  if (earlier.elementId !== later.elementId || earlier.kind !== later.kind || !pauses[later.kind]) return undefined
  if (later.kind !== "MOVE") return later
  const { dx, dy } = earlier as ChangeOf<"MOVE">
  return { ...later, dx: dx + later.dx, dy: dy + later.dy }
}

/** With the page that it was made on: another one may be in focus when it is sent. */
interface Edit {
  readonly change: CalibrationElementChange
  readonly pageId: string
}

/** What the user changes on the slide in view, on its way into the deck. */
export const createDirectEdits = (record: CalibrationRecord) => {
  const [unconfirmed, setUnconfirmed] = createSignal<readonly Edit[]>([])
  /** The application remembers these, and stores them with the next change of their page. */
  const unsaved = new Set<Edit>()
  let pending: Edit | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const forget = (isDone: (edit: Edit) => boolean) => setUnconfirmed((all) => all.filter((edit) => !isDone(edit)))
  /** The page is stored as the application knows it, with the changes that couldn't be before. */
  const confirm = (pageId: string | undefined) => {
    const done = [...unsaved].filter((edit) => edit.pageId === pageId)
    for (const edit of done) unsaved.delete(edit)
    forget((edit) => done.includes(edit))
  }
  const send = async (edit: Edit) => {
    const result = await record.run(({ project, calibrationVersion }) => ({
      type: "APPLY_ELEMENT_CHANGE",
      projectId: project.id,
      calibrationVersionId: calibrationVersion.id,
      ...edit,
    }))
    unsaved.add(edit)
    if (result !== "failed") confirm(edit.pageId)
  }
  /** Sends what still waits for more. Settles when everything has been stored, or couldn't be. */
  const flush = () => {
    clearTimeout(timer)
    if (pending) void send(pending)
    pending = undefined
    return record.settled()
  }
  const flushAfter = (pause: number) => {
    clearTimeout(timer)
    timer = setTimeout(() => void flush(), pause)
  }
  /** A held change waits for its release. */
  const wait = (change: CalibrationElementChange, held = false) => {
    const pageId = record.current()?.focus.pageId
    if (pageId === undefined) return
    const merged = pending?.pageId === pageId ? merge(pending.change, change) : undefined
    if (!merged) void flush()
    const replaced = pending
    const edit = { change: merged ?? change, pageId }
    pending = edit
    setUnconfirmed((all) => [...all.filter((other) => other !== replaced), edit])
    const pause = pauses[change.kind]
    if (pause === undefined) void flush()
    else flushAfter(held ? longestHold : pause)
  }
  const checkpointPage = () =>
    record.run(({ project, calibrationVersion, draft: { pageId } }) =>
      pageId === undefined
        ? undefined
        : { type: "CHECKPOINT_DRAFT", projectId: project.id, calibrationVersionId: calibrationVersion.id, pageId },
    )
  const checkpointPages = async () => {
    await flush()
    const pages = record.current()?.pages.length ?? 0
    // Other windows may have left drafts on other pages.
    for (let page = 0; page < pages && !record.isUnsafe(); page++) {
      if ((await checkpointPage()) !== "done") return
    }
  }
  /** What can be edited on the focused page, with every change that the user has made by now. */
  const elements = createMemo(() => {
    const { editing } = record.workspace() ?? {}
    return unconfirmed()
      .filter(({ pageId }) => pageId === editing?.pageId)
      .reduce<readonly EditableSvgElement[]>(
        (all, { change }) => expectedElements(all, change),
        editing?.document.elements ?? [],
      )
  })
  return {
    elements,
    /** Whether there are changes that the application hasn't stored yet. */
    unconfirmed: () => unconfirmed().length > 0,
    change: wait,
    release: () => pending && flushAfter(pauses[pending.change.kind] ?? 0),
    flush,
    confirm,
    /** Makes a version of all drafts, after what still waits. */
    checkpoint: () => record.together(checkpointPages),
  }
}
