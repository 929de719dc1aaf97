/**
 * Puts values in the place of `{name}` placeholders, each where it stands first. Values are taken as they are, whatever
 * they hold: a file may be called "{count} $& more.pptx".
 */
export const fillText = (text: string, values: Readonly<Record<string, string | number>>): string => {
  const filled = new Set<string>()
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    if (filled.has(name) || !Object.hasOwn(values, name)) return placeholder
    filled.add(name)
    return String(values[name])
  })
}
