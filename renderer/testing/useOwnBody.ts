import { afterAll, beforeAll } from "vitest"

/** For test files that overwrite the document's body. The others share theirs, with the drawings of the icons in it. */
export const useOwnBody = () => {
  const shared = document.body
  beforeAll(() => shared.replaceWith(document.createElement("body")))
  afterAll(() => document.body.replaceWith(shared))
}
