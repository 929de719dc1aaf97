/** A promise about speed or size. */
export type Benchmark = Comparison | Amount

/**
 * The cost of our way beside a yardstick measured in the same run, so that the promise holds on a slow machine as on a
 * fast one.
 */
export interface Comparison {
  /** What is measured, as a person would ask for it: "20 pages to a deck". */
  readonly name: string
  /** What it is held against: "starting the interpreter and importing lxml". */
  readonly yardstick: string
  /** The highest ratio of cost to yardstick that we accept. Without it the ratio is only shown. */
  readonly limit?: number
  readonly measure: () => Promise<Measurement>
}

/** Both figures in the same unit, milliseconds unless `unit` says otherwise. */
export interface Measurement {
  readonly cost: number
  readonly yardstick: number
  readonly unit?: "ms" | "kB"
}

/** What people wait for, or what their machine must have to spare: only the amount itself counts. */
export interface Amount {
  readonly name: string
  readonly unit: "s" | "MB"
  /** The highest amount that we accept. */
  readonly most: number
  readonly measure: () => Promise<number>
}

/** The median time of several runs in milliseconds: a single slow run doesn't count. */
export const medianTime = async (runs: number, work: () => unknown): Promise<number> => {
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  return times.toSorted((a, b) => a - b)[runs >> 1] ?? 0
}
