import { setTimeout as pause } from "node:timers/promises"
import { Emitter } from "./Emitter.ts"
import type { Application, ApplicationEvents, RestartOptions, StartOptions } from "./port/Application.ts"
import type { PageGone } from "./port/HostWindow.ts"
import { registerScheme } from "./system/registerScheme.ts"
import { SingleInstance } from "./system/SingleInstance.ts"
import { startAgain } from "./system/startAgain.ts"
import { watchWakeUp } from "./system/watchWakeUp.ts"

/** What shows the application's windows. */
export interface Shell {
  start(options?: StartOptions): Promise<void>
  /** Whether all pages would let themselves be closed now. */
  letsGo(): Promise<boolean>
  stop(): Promise<void>
  /** Name and version of each of its components. */
  versions(): Readonly<Record<string, string>>
}

export interface ApplicationIdentity {
  readonly name: string
  readonly id: string
  readonly userData: string
  /** Whether the system should know of this instance. It should not know of one that runs in a test. */
  readonly isPublic: boolean
}

const timeToSave = 5_000

/** The application's life around whatever shows its windows. */
export class HostedApplication extends Emitter<ApplicationEvents> implements Application {
  readonly #identity: ApplicationIdentity
  readonly #shell: Shell
  readonly #instance: SingleInstance
  #isSecond = false
  #started: Promise<void> | undefined
  #quitting: "no" | "asking" | "held" | "leaving" = "no"
  #restart: RestartOptions | undefined
  #failed = false

  constructor(identity: ApplicationIdentity, shell: Shell) {
    super()
    this.#identity = identity
    this.#shell = shell
    this.#instance = new SingleInstance(identity.userData, ({ commandLine, folder }) =>
      this.emit("second-instance", commandLine, folder),
    )
  }

  get versions(): Readonly<Record<string, string>> {
    return { ...(process.versions as Record<string, string>), ...this.#shell.versions() }
  }

  requestSingleInstanceLock(): boolean {
    this.#isSecond = !this.#instance.claim()
    return !this.#isSecond
  }

  start(options?: StartOptions): Promise<void> {
    this.#started ??= this.#begin(options)
    return this.#started
  }

  quit(): void {
    if (this.#quitting === "no" || this.#quitting === "held") void this.#quit()
  }

  relaunch(options: RestartOptions = {}): void {
    this.#restart = options
  }

  registerScheme(scheme: string): Promise<boolean> {
    const { id, name, isPublic } = this.#identity
    return isPublic ? registerScheme({ scheme, id, name }) : Promise.resolve(false)
  }

  /** The windows are gone though nobody asked. */
  lostWindows(details: PageGone): void {
    if (this.#quitting === "leaving") return
    this.#failed = details.reason !== "clean-exit"
    this.emit("windows-lost", details)
  }

  #begin(options: StartOptions | undefined): Promise<void> {
    watchWakeUp(() => this.emit("resume"))
    process.on("SIGHUP", () => {
      this.emit("session-end")
      this.quit()
    })
    return this.#shell.start(options)
  }

  async #quit(): Promise<void> {
    if (this.#quitting === "no") {
      this.#quitting = "asking"
      for (const end = Date.now() + timeToSave; Date.now() < end && !(await this.#shell.letsGo());) await pause(100)
    }
    this.#quitting = "held"
    let held = false
    this.emit("before-quit", { hold: () => void (held = true) })
    // A listener may have called `quit()` again at once, and that went through.
    if (!held && this.#quitting === "held") await this.#leave()
  }

  async #leave(): Promise<void> {
    this.#quitting = "leaving"
    // What is still under way loses its windows now. Nobody waits for it, and its failure must not cut the end short.
    process.on("unhandledRejection", () => {})
    process.on("uncaughtException", console.error)
    this.emit("will-quit")
    this.#instance.leave()
    if (this.#isSecond) await this.#handOver()
    await this.#shell.stop()
    this.#instance.release()
    if (this.#restart) startAgain(this.#restart.errors)
    process.exit(this.#failed && !this.#restart ? 1 : process.exitCode)
  }

  async #handOver(): Promise<void> {
    if (await this.#instance.visit({ commandLine: process.argv.slice(1), folder: process.cwd() })) return
    console.error("The running instance does not answer")
    this.#failed = true
  }
}
