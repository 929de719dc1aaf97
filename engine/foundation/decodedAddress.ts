/** Without its `%20`. What isn't encoded is meant as it stands. */
export const decodedAddress = (value: string): string => {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}
