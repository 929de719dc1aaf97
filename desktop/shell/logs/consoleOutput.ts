let open = true

const closeWhenBroken = (error: NodeJS.ErrnoException) => {
  if (error.code !== "EPIPE") throw error
  open = false
}

/** From here on, a terminal that goes away takes the console's lines with it, and not the application. */
export const initConsoleTransport = (): void => {
  process.stdout.off("error", closeWhenBroken).on("error", closeWhenBroken)
}

export const writeToConsole = (line: string): void => {
  if (open) process.stdout.write(line)
}
