/*
 * Sorts a copy of a list, by a script's comparator or by text. Undefined values are taken out
 * first and put back at the end, so that neither way of comparing meets them. With a comparator
 * the list goes through a merge sort, which calls back into the script for each comparison.
 */
import { coerceToNumber, coerceToString } from "../value/coerce.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { ScriptFunction, type Value } from "../value/Value.ts"

type Compare = (left: Value, right: Value) => number

const merge = (left: ReadonlyArray<Value>, right: ReadonlyArray<Value>, compare: Compare): Array<Value> => {
  const merged: Array<Value> = []
  let [first, second] = [0, 0]
  while (first < left.length && second < right.length) {
    // Just a result above 0 moves the right value forward. Equal values, and a comparator's false
    // or NaN, keep their order, which makes the sort stable.
    const isRightFirst = compare(left[first], right[second]) > 0
    merged.push(isRightFirst ? right[second] : left[first])
    if (isRightFirst) second += 1
    else first += 1
  }
  // One side is used up by now, so one of the two slices is empty.
  return merged.concat(left.slice(first), right.slice(second))
}

/** Unlike the host's way, this also sorts by comparators that only say whether the left value is greater. */
const mergeSort = (list: Array<Value>, compare: Compare): Array<Value> => {
  // Ends the recursion: a list of 5 splits into 2 and 3, and so on down to single values.
  if (list.length < 2) return list
  const half = Math.floor(list.length / 2)
  return merge(mergeSort(list.slice(0, half), compare), mergeSort(list.slice(half), compare), compare)
}

/**
 * Each text is made once, not for every comparison. Numbers therefore sort as texts: 10 comes
 * before 9.
 */
const byText = (list: ReadonlyArray<Value>): ReadonlyArray<Value> =>
  list
    .map((value) => ({ value, text: coerceToString(value) }))
    .toSorted((one, other) => (one.text < other.text ? -1 : Number(one.text > other.text)))
    .map(({ value }) => value)

/** A sorted copy, with what is undefined at its end. */
export const sortArray = (list: ReadonlyArray<Value>, comparator: Value): Array<Value> => {
  if (comparator !== undefined && !(comparator instanceof ScriptFunction))
    throw new InterpreterRuntimeError("Array.sort expects an arrow function comparator.")
  // Array.from turns holes into undefined, so they are counted below as well: [3, undefined, 1]
  // keeps two values and gets one undefined at the end.
  const defined = Array.from(list).filter((value) => value !== undefined)
  const sorted = comparator
    ? mergeSort(defined, (left, right) => coerceToNumber(comparator.call([left, right])))
    : byText(defined)
  return [...sorted, ...Array<undefined>(list.length - defined.length).fill(undefined)]
}
