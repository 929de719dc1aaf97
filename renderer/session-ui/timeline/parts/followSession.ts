/** Opens a session in place. Who wants the link in another window, or has no such page, gets what links do. */
export const followSession = (
  event: MouseEvent,
  id: string | undefined,
  navigate: ((id: string) => void) | undefined,
): void => {
  const isSpecial = event.button !== 0 || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey
  if (!navigate || !id || isSpecial) return
  event.preventDefault()
  navigate(id)
}
