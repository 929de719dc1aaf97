/** The code of an issue: the deck has another shape than 16:9 or 4:3, and lends new decks its look and none of its slides. */
export const TEMPLATE_CANVAS_UNSUPPORTED = "TEMPLATE_CANVAS_UNSUPPORTED"

/** The code of an issue: the deck has more slides than a template, which is made from the first ones. */
export const TEMPLATE_SLIDES_LEFT_OUT = "TEMPLATE_SLIDES_LEFT_OUT"

/** The code of an issue: the deck can't be read, however often that is tried. */
export const TEMPLATE_SOURCE_INVALID = "TEMPLATE_SOURCE_INVALID"
