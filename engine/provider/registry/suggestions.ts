/** What somebody may have meant who named a model or provider that isn't there. */
import type * as ProviderV1 from "../ProviderV1.ts"
import { compareTexts } from "./modelOrder.ts"

const most = 3

/** How many characters lie between those of the text, when it begins at `start`. */
const gapsFrom = (start: number, text: string, candidate: string): number | undefined => {
  let place = start
  for (const character of text) {
    place = candidate.indexOf(character, place)
    if (place < 0) return undefined
    place += character.length
  }
  return place - start - text.length
}

/** 0 for an exact match, lower for looser ones. Nothing when the text's characters aren't there in their order. */
const score = (text: string, candidate: string): number | undefined => {
  let best: number | undefined
  for (
    let start = candidate.indexOf(text.charAt(0));
    start >= 0;
    start = candidate.indexOf(text.charAt(0), start + 1)
  ) {
    const gaps = gapsFrom(start, text, candidate)
    if (gaps === undefined) break
    best = Math.min(best ?? Infinity, gaps)
  }
  return best === undefined ? undefined : -(best * 10 + candidate.length - text.length)
}

const lowestScore = -10_000

/** The candidates that hold the text's characters in their order, the closest first. */
export const similar = (text: string, candidates: ReadonlyArray<string>): ReadonlyArray<string> => {
  const wanted = text.toLowerCase()
  if (!wanted) return []
  return candidates
    .map((candidate) => ({ candidate, score: score(wanted, candidate.toLowerCase()) ?? -Infinity }))
    .filter((match) => match.score >= lowestScore)
    .toSorted((one, other) => other.score - one.score)
    .slice(0, most)
    .map(({ candidate }) => candidate)
}

const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length > 1)

/** The candidates that hold the most words of the text. */
const alike = (text: string, candidates: ReadonlyArray<string>): ReadonlyArray<string> => {
  const words = wordsOf(text)
  return candidates
    .map((candidate) => ({
      candidate,
      shared: words.filter((word) => candidate.toLowerCase().includes(word)).length,
    }))
    .filter(({ shared }) => shared > 0)
    .toSorted((one, other) => other.shared - one.shared || compareTexts(one.candidate, other.candidate))
    .slice(0, most)
    .map(({ candidate }) => candidate)
}

export const modelSuggestions = (
  provider: ProviderV1.Info | undefined,
  modelID: string,
  enableExperimentalModels: boolean,
): ReadonlyArray<string> => {
  const usable = Object.entries(provider?.models ?? {})
    .filter(([, { status }]) => status !== "deprecated" && (status !== "alpha" || enableExperimentalModels))
    .map(([id]) => id)
  const close = similar(modelID, usable)
  return close.length > 0 ? close : alike(modelID, usable)
}
