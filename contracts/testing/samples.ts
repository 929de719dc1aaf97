/** Values that many records ask for. */
export const someId = "0190a6e2-7c1b-7def-8abc-0123456789ab"
export const otherId = "0190a6e2-7c1b-7def-8abc-ba9876543210"
export const someDigest = "0123456789abcdef".repeat(4)
export const someTime = "2026-01-31T09:30:00Z"
export const somePreview = "data:image/svg+xml;base64,PHN2Zy8+"

/** As many copies as a bound asks for. */
export const times = <Value>(count: number, value: Value): Value[] => Array.from({ length: count }, () => value)
