/** A short hash: equal texts have equal ones. */
export const checksum = (text: string): string | undefined => {
  if (text === "") return undefined
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return `${(hash >>> 0).toString(36)}-${text.length.toString(36)}`
}
