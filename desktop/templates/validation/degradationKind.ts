/** Faults that leave a page usable if what they are about stays as it is drawn. The checker's words tell them. */
const patterns = {
  "picture-placeholder":
    /^(?<file>[^:]+\.svg):\s+(?<id>\S+) (?:picture|media) placeholder must be declared with one direct <image>, crop <svg>, or exact clipped-picture effect carrier\b/,
  "unsupported-placeholder": /^(?<file>[^:]+\.svg):\s+(?<id>\S+) has unsupported data-pptx-placeholder='[^']*'/,
  "native-object-marker":
    /Invalid data-pptx-replace-with marker .*PPTX (?:chart|table) replacement marker requires JSON metadata/,
  "root-group-bounds": /Detected \d+ visible root-level <g> module\(s\) without explicit data-pptx-bounds/,
} as const

type DegradationKind = keyof typeof patterns

export interface Degradable {
  readonly kind: DegradationKind
  /** The page and the element, where the message names them. */
  readonly file: string | undefined
  readonly id: string | undefined
}

export const degradableOf = (message: string): Degradable | undefined => {
  for (const [kind, pattern] of Object.entries(patterns)) {
    const found = pattern.exec(message)
    if (found) return { kind: kind as DegradationKind, file: found.groups?.["file"], id: found.groups?.["id"] }
  }
  return undefined
}

/** Whether another check would mend all that is wrong. */
export const hasOnlyDegradableUserTemplateErrors = (
  issues: readonly { readonly severity: string; readonly message: string }[],
): boolean => issues.every(({ severity, message }) => severity !== "error" || degradableOf(message) !== undefined)
