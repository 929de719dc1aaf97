import type { HostWindow } from "../../../host/Host.ts"
import { write } from "../../logs/runLog.ts"
import { safeWindowURL } from "../mainWindows.ts"
import type { UnresponsiveEpisode } from "../recoveryHandlers.ts"

export const sampleInterval = 1_000
export const samplePeriod = 15_000

/** Finds out what the page of a window does while it doesn't respond: takes its call stack again and again. */
export interface UnresponsiveSampler {
  /** Samples for a while. Does nothing while it does so already, or while a developer looks into the page. */
  start(): void
  /** Ends the sampling and logs what was found. Answers whether there was any sampling. */
  stopAndFlush(): boolean
}

export interface SamplerOptions {
  readonly onEpisode?: ((episode: UnresponsiveEpisode) => void) | undefined
}

export const createUnresponsiveSampler = (
  window: HostWindow,
  name: string,
  { onEpisode }: SamplerOptions = {},
): UnresponsiveSampler => {
  let episode: Episode | undefined

  const sample = async (current: Episode) => {
    const isOver = () => episode !== current || window.isDestroyed()
    if (isOver()) return
    try {
      const stack = await window.callStack()
      if (isOver()) return
      current.stacks.set(stack, (current.stacks.get(stack) ?? 0) + 1)
    } catch (error) {
      write("window", "failed to collect unresponsive sample", { window: name, error }, "error")
    }
    if (!isOver()) current.next = setTimeout(() => void sample(current), sampleInterval)
  }

  const stopAndFlush = () => {
    const ended = episode
    episode = undefined
    if (!ended) return false
    clearTimeout(ended.next)
    clearTimeout(ended.end)
    const samples = ended.stacks.values().reduce((total, count) => total + count, 0)
    if (samples === 0) return true
    write("window", report(name, safeWindowURL(window), ended.stacks, samples), undefined, "error")
    onEpisode?.({ window: name, durationMs: Math.round(performance.now() - ended.start), samples })
    return true
  }

  window.on("closed", stopAndFlush)
  return {
    start() {
      if (episode || window.isDestroyed() || window.devTools.isOpen()) return
      const started: Episode = {
        start: performance.now(),
        stacks: new Map(),
        next: setTimeout(() => void sample(started), sampleInterval),
        end: setTimeout(stopAndFlush, samplePeriod),
      }
      episode = started
    },
    stopAndFlush,
  }
}

interface Episode {
  readonly start: number
  /** How often each call stack was seen, in the order of their first sight. */
  readonly stacks: Map<string, number>
  next: NodeJS.Timeout
  readonly end: NodeJS.Timeout
}

const report = (name: string, url: string, stacks: ReadonlyMap<string, number>, samples: number) =>
  [
    "renderer unresponsive samples",
    `Window: ${name}`,
    `URL: ${url}`,
    ...[...stacks].toSorted(([, one], [, other]) => other - one).map(([stack, count]) => `<${count}> ${stack}`),
    `Total Samples: ${samples}`,
  ].join("\n")
