export type RuntimeComponent = "python" | "daz-urezid"

export type BootstrapFailureCode = "INVALID_BUNDLED_RUNTIME" | "CORRUPT_INSTALLED_RUNTIME" | "RUNTIME_INSTALL_FAILED"

export interface BootstrapErrorOptions extends ErrorOptions {
  readonly component?: RuntimeComponent
}

/** Its chain of causes is kept whole: the error of the operating system at its end tells users what to do. */
export class VanteloRuntimeBootstrapError extends Error {
  override readonly name = "VanteloRuntimeBootstrapError"
  readonly code: BootstrapFailureCode
  readonly component: RuntimeComponent | undefined

  constructor(code: BootstrapFailureCode, message: string, { component, ...options }: BootstrapErrorOptions) {
    super(message, options)
    this.code = code
    this.component = component
  }
}
