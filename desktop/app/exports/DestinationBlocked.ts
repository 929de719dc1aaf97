const refusals: ReadonlySet<unknown> = new Set("EACCES EPERM EBUSY EROFS EISDIR ENOENT ENOTDIR ENAMETOOLONG".split(" "))

/**
 * The system lets nobody write there: the file is open in another program, protected or named too long, or its folder is
 * gone.
 */
export class DestinationBlocked extends Error {
  constructor(cause: unknown) {
    super("Export destination can't be written", { cause })
    this.name = "DestinationBlocked"
  }

  /** A failure to write to a destination as the caller is to hear of it. */
  static orElse(failure: unknown): unknown {
    return refusals.has((failure as NodeJS.ErrnoException).code) ? new DestinationBlocked(failure) : failure
  }
}
