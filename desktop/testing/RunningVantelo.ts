import { type ChildProcess, spawn } from "node:child_process"
import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Browser, chromium, type Page } from "playwright-core"
import { userDataFolder } from "../app/identity.ts"
import { modelEnvironment } from "../app/modelSettings/modelEnvironment.ts"
import { pageOrigin } from "../host/chromium/pageAddress.ts"
import { until } from "./until.ts"
import { processesWith } from "./processesWith.ts"

const sources = join(import.meta.dirname, "../..")

/** The user's folders, as each system names them, and a shell that starts at once. */
const userEnvironment = (home: string) => ({
  HOME: home,
  USERPROFILE: home,
  APPDATA: join(home, ".config"),
  XDG_CONFIG_HOME: join(home, ".config"),
  XDG_CACHE_HOME: join(home, ".cache"),
  XDG_DATA_HOME: join(home, ".local", "share"),
  XDG_STATE_HOME: join(home, ".local", "state"),
  SHELL: "/bin/sh",
})

/** Several applications may start at once, on a machine that has other work too. */
const patience = 80_000

const modelFields = {
  providerName: "Scripted",
  contextLength: 128_000,
  temperature: 0,
  maxOutput: 16_000,
}

export interface RunOptions {
  /** That of another one, to start the same application again, or a second time. */
  readonly home?: string | undefined
  readonly script?: string | undefined
  /** Starts an installed application, in place of the sources. */
  readonly launcher?: string | undefined
  /** The address of the model that makes the decks, with the key "secret". */
  readonly model?: string | undefined
  /** The name under which the model is asked for. */
  readonly modelId?: string | undefined
  /** What the application finds in files of its own, by their names. */
  readonly files?: Readonly<Record<string, object>> | undefined
}

/** The whole application as its user starts it, in a home of its own, with Playwright's hands on its windows. */
export class RunningVantelo implements AsyncDisposable {
  readonly home: string
  readonly userData: string
  readonly model: string | undefined
  readonly process: ChildProcess
  readonly exited: Promise<number | null>
  readonly #earlierStarts: number
  #output = ""
  #browser: Browser | undefined

  constructor({
    home = mkdtempSync(join(tmpdir(), "vantelo-")),
    script = "scripts/start.ts",
    launcher,
    model,
    modelId = "m",
    files = {},
  }: RunOptions = {}) {
    const user = userEnvironment(home)
    this.home = home
    this.model = model
    this.userData = userDataFolder(home, user)
    mkdirSync(this.userData, { recursive: true })
    for (const [name, content] of Object.entries(files)) {
      writeFileSync(join(this.userData, name), JSON.stringify(content))
    }
    this.#earlierStarts = this.#starts().length
    const [program, ...values] = launcher ? [launcher] : [process.execPath, join(sources, script)]
    this.process = spawn(program!, values, {
      env: {
        ...process.env,
        ...(model && modelEnvironment({ ...modelFields, modelId, baseUrl: model }, "secret")),
        ...user,
        VANTELO_HEADLESS: "1",
        VANTELO_DEBUGGING_PORT: "0",
        NODE_OPTIONS: "",
        // An installed application has to find all this by itself.
        ...(launcher && { PATH: "/usr/bin:/bin", VANTELO_ENGINE: "", VANTELO_PYTHON_PATH: "", NODE_COMPILE_CACHE: "" }),
      },
      stdio: ["ignore", "pipe", "pipe"],
    })
    this.exited = new Promise((resolve) => this.process.once("exit", resolve))
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on("data", (chunk: Buffer) => (this.#output += chunk.toString()))
    }
  }

  /** Resolves when the first window has loaded its page, with the time at which it had. */
  async started(): Promise<number> {
    const times = await until(() => this.#starts().length > this.#earlierStarts && this.#starts())
    return Math.max(...times)
  }

  /** The pages of the windows, as soon as there are as many. */
  async pages(count: number): Promise<readonly Page[]> {
    const find = async () => {
      // The application may have started itself again.
      if (!this.#browser?.isConnected()) this.#browser = await this.#connect()
      const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? []
      const own = pages.filter((page) => page.url().startsWith(pageOrigin))
      return own.length === count && (await areShown(own)) && own
    }
    const complaint = () => `No ${count} windows came. The application said:\n${this.#output}`
    return await until(find, complaint, patience)
  }

  async page(): Promise<Page> {
    const [page] = await this.pages(1)
    return page!
  }

  /** The text of one of the application's own files. */
  file(name: string): string {
    return readFileSync(join(this.userData, name), "utf8")
  }

  /** What the logs of this start and those before tell under a scope. */
  log(scope: string): string {
    return this.#logs(`${scope}.log`)
  }

  /** The log of a scope, once it holds the text. */
  logged(scope: string, text: string): Promise<string> {
    return until(
      () => this.log(scope).includes(text) && this.log(scope),
      () => `"${text}" is not in the log, but:\n${this.log(scope)}\n${this.#output}`,
    )
  }

  /** All processes of this home, which they have in their environment, or those that run a script of this name. */
  processes(script = ""): readonly number[] {
    const own = processesWith(`HOME=${this.home} `)
    return own.filter((line) => line.includes(script)).map((line) => Number.parseInt(line))
  }

  async nothingLeft(): Promise<void> {
    await until(
      () => this.processes().length === 0,
      () => `Left behind: ${this.processes()}`,
    )
  }

  /** Kills the application in the middle of its work, and starts it again. */
  async killed(options: RunOptions = {}): Promise<RunningVantelo> {
    // It may have started itself again.
    for (const id of this.processes("scripts/start.ts")) endProcess(id)
    // Only the servers that ask its user live on, until the next start ends them.
    await until(
      () => this.processes().length === this.processes("confirm_ui").length,
      () => `Left behind: ${this.processes()}`,
    )
    return new RunningVantelo({ home: this.home, model: this.model, ...options })
  }

  /** Ends the application, however often it has started again, and removes its home. */
  async [Symbol.asyncDispose](): Promise<void> {
    await this.#browser?.close()
    for (const id of this.processes()) endProcess(id)
    await this.nothingLeft()
    rmSync(this.home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }

  #logs(file: string): string {
    const files = globSync(`logs/*/${file}`, { cwd: this.userData }).toSorted()
    return files.map((path) => this.file(path)).join("")
  }

  #starts(): readonly number[] {
    const records = this.#logs("events.jsonl").matchAll(/^\{"occurredAt":"(.+?)".*"app\.startup"/gm)
    return Array.from(records, ([, time = ""]) => Date.parse(time))
  }

  async #connect(): Promise<Browser | undefined> {
    try {
      const [port] = this.file("browser/DevToolsActivePort").split("\n")
      return await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    } catch {
      // Not there yet, or left over from the last start.
      return undefined
    }
  }
}

/** Those of an application that has just started again may still be its last ones. */
const areShown = async (pages: readonly Page[]): Promise<boolean> => {
  for (const page of pages) page.context().setDefaultTimeout(patience)
  try {
    await Promise.all(pages.map((page) => page.waitForSelector("#root > *")))
    return true
  } catch (error) {
    if (/crashed|closed/.test(String(error))) return false
    throw error
  }
}

const endProcess = (id: number) => {
  try {
    process.kill(id, "SIGKILL")
  } catch {
    // It went by itself.
  }
}
