import { setTimeout as pause } from "node:timers/promises"
import type { ProjectSnapshot } from "@vantelo/contracts/project"

type Project = Pick<ProjectSnapshot, "id" | "projectPath">

/** In milliseconds. */
const PATIENCE = 100

/** What the engine has last said of its tools for each project: it takes a second or two to load them. */
export class KnownTools {
  readonly #ask: (projectPath: string) => Promise<boolean>
  readonly #answers = new Map<string, boolean>()
  readonly #asked = new Map<string, Promise<boolean>>()

  constructor(ask: (projectPath: string) => Promise<boolean>) {
    this.#ask = ask
  }

  /** As far as is known after a moment: whoever looks at a project needn't wait, and the next look knows more. */
  async areExpected(project: Project): Promise<boolean> {
    if (this.#answers.get(project.id)) return true
    await Promise.race([this.areThere(project), pause(PATIENCE)]).catch(() => {})
    return this.#answers.get(project.id) ?? true
  }

  /** For certain. Whoever asks while the engine thinks about it hears the same answer. */
  areThere(project: Project): Promise<boolean> {
    const forget = () => this.#asked.delete(project.id)
    const asked = this.#asked.get(project.id) ?? this.#askFor(project).finally(forget)
    this.#asked.set(project.id, asked)
    return asked
  }

  async #askFor({ id, projectPath }: Project): Promise<boolean> {
    let areThere = false
    try {
      areThere = await this.#ask(projectPath)
      return areThere
    } finally {
      this.#answers.set(id, areThere)
    }
  }
}
