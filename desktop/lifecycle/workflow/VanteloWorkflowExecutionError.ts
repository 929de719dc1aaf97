/** The step could not be done, for a reason that has a code, and with it a way forward. */
export class VanteloWorkflowExecutionError extends Error {
  override readonly name = "VanteloWorkflowExecutionError"
  readonly failureCode: string

  constructor(failureCode: string, cause?: unknown) {
    super("Workflow step execution failed", cause === undefined ? undefined : { cause })
    this.failureCode = failureCode
  }
}
