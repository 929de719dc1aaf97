import type { Means } from "../Means.ts"

const pause = 5 * 60_000

interface Answer {
  readonly path: Promise<string | undefined>
  validUntil: number
}

/** Doesn't ask for a package again while it is being installed, nor for a while when that has failed. */
export const withPauses = (ask: Means["packageExecutable"]): Means["packageExecutable"] => {
  const answers = new Map<string, Answer>()
  return (pkg) => {
    const last = answers.get(pkg)
    if (last && Date.now() < last.validUntil) return last.path
    const answer: Answer = { path: ask(pkg), validUntil: Infinity }
    answers.set(pkg, answer)
    void answer.path.then((path) => {
      answer.validUntil = path === undefined ? Date.now() + pause : 0
    })
    return answer.path
  }
}
