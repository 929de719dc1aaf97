/** An error as it travels between processes. */
export interface SerializedError {
  readonly message: string
  readonly stack?: string | undefined
}

export const serializeError = (value: unknown): SerializedError =>
  value instanceof Error ? { message: value.message, stack: value.stack } : { message: String(value) }

/** The error with the stack of where it was thrown, if that is known. */
export const deserializeError = ({ message, stack }: SerializedError): Error =>
  Object.assign(new Error(message), stack !== undefined && { stack })
