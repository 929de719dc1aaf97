/** The ids of tool calls in the form that a provider takes. */
import * as Hash from "../../foundation/lock/Hash.ts"
import { type Message, type Messages, mapParts, type Part } from "./Message.ts"

const idOf = (part: Part): string | undefined =>
  (part.type === "tool-call" || part.type === "tool-result") && typeof part["toolCallId"] === "string"
    ? part["toolCallId"]
    : undefined

const isConcerned = ({ role }: Message) => role === "assistant" || role === "tool"

const idsIn = (messages: Messages): ReadonlySet<string> =>
  new Set(
    messages
      .filter(isConcerned)
      .flatMap(({ content }) => (typeof content === "string" ? [] : content.map(idOf)))
      .filter((id) => id !== undefined),
  )

/** Two calls never get the same id: a later one whose id is taken gets a digest of its own. */
const chooseNames = (ids: ReadonlySet<string>, rename: (id: string) => string): ReadonlyMap<string, string> => {
  const names = new Map<string, string>()
  const taken = new Set<string>()
  for (const id of ids) {
    let name = rename(id)
    for (let digest = id; taken.has(name); name = rename(digest)) digest = Hash.fast(digest)
    taken.add(name)
    names.set(id, name)
  }
  return names
}

export const renameToolCalls = (messages: Messages, rename: (id: string) => string): Messages => {
  const names = chooseNames(idsIn(messages), rename)
  const renamed = (part: Part): Part => {
    const id = idOf(part)
    return id === undefined ? part : { ...part, toolCallId: names.get(id) }
  }
  return messages.map((message) => (isConcerned(message) ? mapParts(message, renamed) : message))
}

/** Nine letters and digits, no more and no less. */
export const mistralToolCallId = (id: string): string =>
  id
    .replace(/[^A-Za-z0-9]/g, "")
    .slice(0, 9)
    .padEnd(9, "0")
