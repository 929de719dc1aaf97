/**
 * A name as people and models see it. Those from other computers hold signs that only look alike: an umlaut is one letter or
 * two, spaces are of many kinds, and apostrophes straight or curly.
 */
export const lookOf = (name: string): string =>
  /\P{ASCII}/u.test(name)
    ? name
        .normalize()
        .replace(/[\u00a0\u2000-\u200a\u202f\u205f\u3000]/g, " ")
        .replace(/[\u2018\u2019]/g, "'")
    : name
