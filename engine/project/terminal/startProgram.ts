import { type TerminalEnd, typeInto } from "./typeInto.ts"

export interface ProgramOptions {
  readonly command: string
  readonly args: ReadonlyArray<string>
  readonly cwd: string
  readonly env: Readonly<Record<string, string | undefined>>
}

interface Registration {
  readonly dispose: () => void
}

/** A program with a terminal of its own. */
export interface Program {
  readonly pid: number
  readonly onData: (listener: (text: string) => void) => Registration
  readonly onExit: (listener: (end: { readonly exitCode: number }) => void) => Registration
  readonly write: (text: string) => void
  readonly resize: (cols: number, rows: number) => void
  readonly kill: (signal?: string) => void
}

const onWindows = process.platform === "win32"

/** The library is loaded with the first terminal: most engines never have one. */
export const startProgram = async ({ command, args, cwd, env }: ProgramOptions): Promise<Program> => {
  const { spawn } = await import("@lydell/node-pty")
  const present = Object.fromEntries(Object.entries(env).filter(([, value]) => value !== undefined))
  const options = { name: "xterm-256color", cwd, env: present, ...(onWindows && { useConptyDll: true }) }
  const terminal = spawn(command, [...args], options)
  return {
    pid: terminal.pid,
    onData: terminal.onData,
    // A program that was ended from outside hasn't succeeded: shells tell it in the same way.
    onExit: (listener) =>
      terminal.onExit(({ exitCode, signal }) => listener({ exitCode: signal ? 128 + signal : exitCode })),
    write: onWindows ? (text) => terminal.write(text) : typeInto(terminal as unknown as TerminalEnd),
    resize: (cols, rows) => terminal.resize(cols, rows),
    kill: (signal) => terminal.kill(signal),
  }
}
