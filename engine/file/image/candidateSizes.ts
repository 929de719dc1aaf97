export interface Size {
  readonly width: number
  readonly height: number
}

const MAX_CANDIDATES = 32

const smaller = (side: number) => Math.max(1, Math.floor(side * 0.75))

/** The sizes in which a picture is tried: the largest that the limits allow, and then always three quarters. */
export const candidateSizes = ({ width, height }: Size, largest: Size): ReadonlyArray<Size> => {
  const scale = Math.min(1, largest.width / width, largest.height / height)
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  const sizes = [{ width: scaled(width), height: scaled(height) }]
  for (;;) {
    const last = sizes.at(-1)!
    if (sizes.length === MAX_CANDIDATES || (last.width === 1 && last.height === 1)) return sizes
    sizes.push({ width: smaller(last.width), height: smaller(last.height) })
  }
}
