/** A template has one for each of the first slides of its deck. */
export const MOST_TEMPLATE_PAGES = 20

/** Descriptions and pages of templates go into the prompt for each page of a deck, up to four and three of them. */
export const LONGEST_DESIGN_SPEC = 5 * 2 ** 10
export const LARGEST_TEMPLATE_PAGE = 13 * 2 ** 10
