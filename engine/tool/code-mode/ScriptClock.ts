/** Measures the time that a script takes. It stands while the script has nothing to do but wait for the user. */
export class ScriptClock {
  private readonly onEnd: () => void
  private left: number
  private startedAt = 0
  private timer: NodeJS.Timeout | undefined
  private isScriptWaiting = false
  private questions = 0

  constructor(limit: number, onEnd: () => void) {
    this.left = limit
    this.onEnd = onEnd
  }

  /** A busy machine takes its time to start the script's process, for which the script isn't to blame. */
  begin(): void {
    this.go()
  }

  scriptWaits(isWaiting: boolean): void {
    this.isScriptWaiting = isWaiting
    this.goOrStand()
  }

  /** By one more or one less. */
  userIsAsked(change: 1 | -1): void {
    this.questions += change
    this.goOrStand()
  }

  stop(): void {
    clearTimeout(this.timer)
    if (this.timer) this.left -= performance.now() - this.startedAt
    this.timer = undefined
  }

  private goOrStand() {
    if (this.isScriptWaiting && this.questions > 0) this.stop()
    else if (!this.timer) this.go()
  }

  private go() {
    this.startedAt = performance.now()
    this.timer = setTimeout(this.onEnd, Math.max(this.left, 0))
  }
}
