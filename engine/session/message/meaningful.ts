interface Part {
  readonly type: string
  readonly text?: string
  /** Such as the signature of a thought that is kept secret. */
  readonly providerMetadata?: object | undefined
}

const isSealed = ({ providerMetadata = {} }: Part) => Object.keys(providerMetadata).length > 0

const isSaid = (part: Part) => {
  if (part.type === "text") return part.text?.trim() !== "" || isSealed(part)
  return part.type !== "reasoning" && part.type !== "step-start"
}

/**
 * The parts of a message without those that providers refuse, now and in every later request: texts without a word, as some
 * models write them before they call a tool, and thoughts that lead to nothing, as when a model has run out of tokens. Only
 * beside thoughts, whose order is sealed, blanks have to stay.
 */
export const meaningful = <A extends Part>(parts: ReadonlyArray<A>): Array<A> => {
  const kept = parts.slice(0, parts.findLastIndex(isSaid) + 1)
  const hasThoughts = kept.some(({ type }) => type === "reasoning")
  return kept.filter((part) => {
    if (part.type === "text") return isSaid(part) || (hasThoughts && part.text !== "")
    return part.type !== "reasoning" || part.text !== "" || isSealed(part)
  })
}
