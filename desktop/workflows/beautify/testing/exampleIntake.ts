/** What the skill pack would write of a small deck, with the changes that a test wants. */
export const exampleSlide = (slide_index: number, fields: object = {}) => ({
  slide_index,
  page_type: "content",
  slots: [{ slot_id: "text1", text: `Slide ${slide_index}` }],
  tables: [],
  charts: [],
  diagrams: [],
  pictures: [],
  notes: null,
  ...fields,
})

/**
 * Both builders below fall back on this canvas, so an identity and a library made without one
 * agree on 1280 by 720.
 */
const size = { width: 1280, height: 720 }

/**
 * The count is taken from the list that was given, so the two can't disagree.
 */
export const exampleLibrary = (slides: readonly object[] = [exampleSlide(1), exampleSlide(2)], canvas_px = size) => ({
  slide_count: slides.length,
  canvas_px,
  slides,
})

/**
 * Here the count stands alone: a test with three slides must pass 3 itself. The fields come last
 * and replace whole keys, so a new theme drops the default palette, fonts and sizes together.
 */
export const exampleIdentity = (slide_count = 2, fields: object = {}, canvas = size) => ({
  slide_count,
  canvas: { width_px: canvas.width, height_px: canvas.height, aspect: canvas.width / canvas.height },
  theme: {
    palette: { dk1: "#111111", lt1: "#ffffff", accent1: "#2563EB" },
    fonts: { title: { latin: "Georgia", ea: null }, body: { latin: "Arial", ea: "SimSun" } },
    sizes: { title: 44 },
  },
  observed: { colors: [{ value: "#2563eb" }], fonts: { latin: [], ea: [] }, sizes_pt: [] },
  ...fields,
})
