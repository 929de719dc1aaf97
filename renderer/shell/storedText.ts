/** A text in the page's local storage; null also where the storage can't be used. */
export const readStoredText = (key: string): string | null => {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Remembers a text for the next start. Where the storage can't be used, a choice lives as long as the page. */
export const writeStoredText = (key: string, text: string): void => {
  try {
    localStorage.setItem(key, text)
  } catch {
    // The choice is already in effect.
  }
}
