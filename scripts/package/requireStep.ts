import { run, type Step } from "../step.ts"

export const requireStep = async (name: string, command: Step["command"]): Promise<void> => {
  if (!(await run({ name, command })))
    throw new Error(`${name} could not be made: "${command[0]}" failed or is missing`)
}
