import { lstatSync, readFileSync, realpathSync, rmSync, statSync } from "node:fs"
import { dirname, isAbsolute, join } from "node:path"
import { projectSnapshotSchema, type ProjectSnapshot, type WorkflowType } from "@vantelo/contracts/project"
import { flushFolder } from "../../files/flushFolder.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import { jsonText, replaceFile } from "../../files/replaceFile.ts"

/** A JSON document that a workflow keeps at one place in each of its project folders. */
export interface WorkflowDocument<Content> {
  /** A directory that every project folder has, and the file in it. */
  readonly path: `${"analysis" | "validation"}/${string}.json`
  readonly schema: { readonly parse: (input: unknown) => Content }
  /** The failure when something else than a file lies there. */
  readonly invalid: string
}

/**
 * The documents of one workflow. Reading, comparing and writing are synchronous, so that two saves never run inside each
 * other: whoever is called first is done first.
 */
export class WorkflowDocuments {
  readonly #workflowType: WorkflowType
  readonly #name: string

  /** Failures begin with the name. */
  constructor(workflowType: WorkflowType, name: string) {
    this.#workflowType = workflowType
    this.#name = name
  }

  /** The document, or none if there is no file yet. */
  read<Content>(project: ProjectSnapshot, document: WorkflowDocument<Content>): Content | undefined {
    const path = this.#locate(project, document)
    const entry = lstatSync(path, { throwIfNoEntry: false })
    if (!entry) return undefined
    if (!entry.isFile()) throw new Error(document.invalid)
    return document.schema.parse(JSON.parse(readFileSync(path, "utf8")))
  }

  write<Content>(project: ProjectSnapshot, document: WorkflowDocument<Content>, content: Content): void {
    const path = this.#locate(project, document)
    replaceFile(path, jsonText(document.schema.parse(content)))
    // The project's next state is saved after this and must not be all that a power failure leaves.
    flushFolder(dirname(path))
  }

  remove(project: ProjectSnapshot, document: WorkflowDocument<unknown>): void {
    const path = this.#locate(project, document)
    onceReleased(() => rmSync(path, { force: true }))
    flushFolder(dirname(path))
  }

  #locate(project: ProjectSnapshot, { path }: WorkflowDocument<unknown>): string {
    const file = join(this.#folder(project), path)
    // A link here would lead reads and writes out of the project.
    if (!lstatSync(dirname(file), { throwIfNoEntry: false })?.isDirectory()) {
      throw new Error(`${this.#name} artifact directory is invalid`)
    }
    return file
  }

  #folder(project: ProjectSnapshot): string {
    const { success, data } = projectSnapshotSchema.safeParse(project)
    if (!success || data.workflowType !== this.#workflowType || !isAbsolute(data.projectPath)) {
      throw new Error(`${this.#name} artifact Project is invalid`)
    }
    if (!statSync(data.projectPath, { throwIfNoEntry: false })?.isDirectory()) {
      throw new Error(`${this.#name} Project root is invalid`)
    }
    return realpathSync(data.projectPath)
  }
}
