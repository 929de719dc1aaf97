/** By which the system and SQLite tell why something has failed, and where. */
const factNames = ["code", "errcode", "syscall", "path"]

/** An error as it travels between processes. */
export interface SerializedError {
  readonly message: string
  readonly stack?: string | undefined
  readonly facts?: Readonly<Record<string, unknown>> | undefined
  readonly cause?: SerializedError | undefined
}

export const serializeError = (value: unknown): SerializedError => {
  if (!(value instanceof Error)) return { message: String(value) }
  const { message, stack, cause } = value
  const facts = Object.fromEntries(Object.entries(value).filter(([name]) => factNames.includes(name)))
  return { message, stack, facts, cause: cause === undefined ? undefined : serializeError(cause) }
}

/** The error with the stack of where it was thrown, if that is known. */
export const deserializeError = ({ message, stack, facts, cause }: SerializedError): Error =>
  Object.assign(
    new Error(message, cause && { cause: deserializeError(cause) }),
    facts,
    stack !== undefined && { stack },
  )
