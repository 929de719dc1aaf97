import type { TemplateImport } from "./TemplateImport.ts"

/** The canvases that slides can have. */
const canvases = [
  { format: "ppt169", width: 1280, height: 720 },
  { format: "ppt43", width: 960, height: 720 },
] as const

export type TemplateCanvas = (typeof canvases)[number]

/** How far the sides may be from the exact proportion. */
const TOLERANCE = 0.01

/** The canvas with the shape of a deck. Decks of other shapes have none: their pages would break every project's. */
export const templateCanvasOf = (size: TemplateImport["slideSize"]): TemplateCanvas | undefined =>
  canvases.find(({ width, height }) => Math.abs(size.width_px / size.height_px / (width / height) - 1) < TOLERANCE)
