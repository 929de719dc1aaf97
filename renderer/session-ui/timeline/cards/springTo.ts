import { type DOMKeyframesDefinition, spring } from "motion"
import { animate } from "motion/mini"

/** Moves an element's styles as a spring would that doesn't swing. Who wants less motion gets the end at once. */
export const springTo = (element: HTMLElement, keyframes: DOMKeyframesDefinition, visualDuration: number) => {
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches
  return animate(element, keyframes, isStill ? { duration: 0 } : { type: spring, visualDuration, bounce: 0 })
}
