export class ProjectOperationConflictError extends Error {
  override readonly name = "ProjectOperationConflictError"
  readonly code = "PROJECT_BUSY"

  constructor() {
    super("Another operation of this project is still running")
  }
}

/** Lets one long operation at a time run on each project. A second one is refused, not queued. */
export class ProjectOperationGate {
  readonly #running = new Map<string, Promise<unknown>>()

  run<Result>(projectId: string, action: () => Promise<Result>): Promise<Result> {
    if (this.#running.has(projectId)) return Promise.reject(new ProjectOperationConflictError())
    const operation = new Promise<void>((resolve) => setImmediate(resolve)).then(action)
    this.#running.set(projectId, operation)
    const leave = () => void this.#running.delete(projectId)
    operation.then(leave, leave)
    return operation
  }
}
