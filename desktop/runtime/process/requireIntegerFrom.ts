export const requireIntegerFrom = (minimum: number, name: string, value: number): number => {
  if (!Number.isSafeInteger(value) || value < minimum) throw new Error(`${name} must be an integer from ${minimum}`)
  return value
}
