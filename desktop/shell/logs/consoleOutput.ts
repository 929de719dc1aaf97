let open = true

/** How a closed pipe answers, and a closed terminal. */
const goneCodes = ["EPIPE", "EIO"]

const closeWhenBroken = (error: NodeJS.ErrnoException) => {
  if (!goneCodes.includes(error.code ?? "")) throw error
  open = false
}

/** From here on, a terminal that goes away takes the console's lines with it, and not the application. */
export const initConsoleTransport = (): void => {
  process.stdout.off("error", closeWhenBroken).on("error", closeWhenBroken)
}

export const writeToConsole = (line: string): void => {
  if (open) process.stdout.write(line)
}
