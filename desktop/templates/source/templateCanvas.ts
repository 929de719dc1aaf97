/** The canvases that slides can have. */
const canvases = { ppt169: { width: 1280, height: 720 }, ppt43: { width: 960, height: 720 } } as const

export interface TemplateCanvas {
  readonly format: keyof typeof canvases
  readonly width: number
  readonly height: number
}

/** How far the sides may be from the exact proportion. */
const TOLERANCE = 0.01

/** The canvas with the shape of a deck. Decks of other shapes have none: their pages would break every project's. */
export const templateCanvasOf = ({
  width_px: width,
  height_px: height,
}: {
  readonly width_px: number
  readonly height_px: number
}): TemplateCanvas | undefined => {
  for (const format of ["ppt169", "ppt43"] as const) {
    const canvas = canvases[format]
    if (Math.abs(width / height / (canvas.width / canvas.height) - 1) < TOLERANCE) return { format, ...canvas }
  }
  return undefined
}
