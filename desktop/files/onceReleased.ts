/**
 * On Windows a virus scanner, an indexer or a sync client may hold a file for a moment, most likely one that has just
 * been written. Renaming or deleting it fails meanwhile, with one of these codes.
 */
const heldCodes: ReadonlySet<string | undefined> = new Set(["EBUSY", "EPERM"])

/** In milliseconds. Together they stay far below the time that other processes wait for the database. */
const PAUSES = [5, 10, 20, 40, 80, 160, 320]

const pause = (milliseconds: number) => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}

/** Changes a file as soon as other programs let go of it. Who holds it for longer makes the change fail. */
export const onceReleased = <Result>(change: () => Result): Result => {
  for (const milliseconds of PAUSES) {
    try {
      return change()
    } catch (failure) {
      if (!heldCodes.has((failure as NodeJS.ErrnoException).code)) throw failure
    }
    pause(milliseconds)
  }
  return change()
}
