/** A string that never ends counts too: to look for its end from each quotation mark anew would take long. */
const stringOrLastComma = /"(?:[^"\\]|\\.)*(?:"|$)|,(?=\s*[}\]])/gs
const escaped = (character: string) => JSON.stringify(character).slice(1, -1)

/**
 * Models that write long texts leave line breaks in them as they are, where JSON wants them escaped, and some put a comma
 * behind the last value. Gives the arguments of their call with these mended, or nothing if that doesn't make them readable.
 */
export const mendedJson = (input: string): string | undefined => {
  const mended = input.replace(stringOrLastComma, (text) =>
    // oxlint-disable-next-line no-control-regex
    text === "," ? "" : text.replace(/[\u0000-\u001F]/g, escaped),
  )
  try {
    JSON.parse(mended)
    return mended === input ? undefined : mended
  } catch {
    return undefined
  }
}
