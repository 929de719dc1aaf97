/*
 * Provides the methods of arrays and the functions of `Array` to programs, whose arrays are host
 * arrays. Small wrappers build most entries of the table: one checks number arguments and then
 * calls the host's method of the same name, one refuses values that would make a list contain
 * itself, and others run a callback over a copy. What the host does differently, or can't do with
 * very many values, is written out by hand.
 */
import { joined } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError, unsupportedSyntax } from "../value/errors.ts"
import { rejectCircularInsertion } from "../value/rejectCircularInsertion.ts"
import { spreadItems } from "../value/spreadItems.ts"
import { type Args, isData, type Members, type Value } from "../value/Value.ts"
import { type Methods, requireCallback } from "./members.ts"
import { sortArray } from "./sortArray.ts"

type List = Array<Value>

/**
 * Undefined passes, so that the host's default applies. Text such as "1" is refused, where the
 * language would convert it.
 */
const requireNumber = (value: Value, name: string, what: string) => {
  if (value !== undefined && typeof value !== "number")
    throw new InterpreterRuntimeError(`Array.${name} expects ${what} to be a number.`)
}

/** As in the language, once the numbers are numbers. Each is named as its message names it, any other argument by nothing. */
const standard =
  (...numbers: ReadonlyArray<string | undefined>) =>
  (list: List, args: Args, name: string): Value => {
    for (const [index, what] of numbers.entries()) if (what) requireNumber(args[index], name, what)
    // The host method is found by the name the program called, so an entry built this way must
    // stand in the table under the host's own name.
    return (list as unknown as Record<string, (...args: Args) => Value>)[name]?.(...args)
  }

/** The same for what puts values into the list, which begin at this argument. */
const inserting =
  (first: number, insert: (list: List, args: Args, name: string) => Value) =>
  (list: List, args: Args, name: string): Value => {
    // Every value is checked before the first is inserted, so a refused call leaves the list as it
    // was.
    for (const value of args.slice(first)) rejectCircularInsertion(list, value, `Array.${name} result`)
    return insert(list, args, name)
  }

/** A call of the host's own can't take as many values as a list holds. */
const append = (list: List, values: Args): List => {
  // `values` must not be `list` itself: the loop would keep finding the values it has just pushed
  // and never end.
  for (const value of values) list.push(value)
  return list
}

const splice = (list: List, args: Args): List => {
  // The number of arguments matters, not just their values. `splice(1)` removes everything from
  // there on, while `splice(1, undefined)` and `splice()` remove nothing.
  const [start, count = args.length === 1 ? Infinity : 0, ...values] = args as [number?, number?, ...Args]
  const rest = list.slice(start)
  // The list is cut at the start and built up again. For [1, 2, 3, 4] with start 1, count 2 and
  // value 9, `rest` is [2, 3, 4] and the list [1]; [2, 3] is removed, and 9 and 4 are appended,
  // giving [1, 9, 4]. Because slice has already resolved a negative or too large start, the length
  // of `rest` is all that's needed.
  list.length -= rest.length
  const removed = rest.splice(0, count)
  append(append(list, values), rest)
  return removed
}

const join = (list: List, args: Args): Value => {
  const [separator = ","] = args
  // An undefined separator has become a comma by now; null or a number is refused.
  if (args.length > 1 || typeof separator !== "string")
    throw new InterpreterRuntimeError("Array.join expects zero arguments or one string separator.")
  return joined(boundedData(list, "Array.join input"), separator)
}

const includes = (list: List, args: Args, name: string): Value => {
  if (args.length === 0 || args.length > 2)
    throw new InterpreterRuntimeError("Array.includes expects a value and optional start index.")
  return standard(undefined, "start index")(list, args, name)
}

const replaced = (list: List, [at = 0, value]: Args): Value => {
  requireNumber(at, "with", "index")
  // Turns NaN into 0 and drops fractions, so 1.9 means 1. A negative index counts from the end: -1
  // in a list of three becomes place 2.
  const index = Math.trunc(Number(at)) || 0
  const place = index < 0 ? index + list.length : index
  if (place < 0 || place >= list.length) throw new InterpreterRuntimeError("Array.with index is out of range.")
  return list.with(place, value)
}

type Visit = (item: Value, index: number, list: List) => Value

/** Gives each method a copy of the list, and its callback as a function. */
const visiting =
  (run: (list: List, visit: Visit) => Value | void) =>
  (list: List, [callback]: Args, name: string): Value | void => {
    // Checked before anything is visited, so a wrong callback fails on an empty list too.
    const visited = requireCallback(callback, `Array.${name}`)
    // The callback may change the original while it runs without disturbing the visit. Its third
    // argument is the copy, so writing to that doesn't reach the original.
    return run([...list], (item, index, all) => visited.call([item, index, all]))
  }

const reducing =
  (direction: "reduce" | "reduceRight") =>
  (original: List, args: Args): Value => {
    const callback = requireCallback(args[0], `Array.${direction}`)
    const list = [...original]
    const visit = (result: Value, item: Value, index: number, all: List) => callback.call([result, item, index, all])
    // Goes by the count of arguments, as an undefined that was passed is an initial value too.
    // Without one, [1, 2, 3] starts with 1 as the result and 2 as the first item visited.
    if (args.length > 1) return list[direction](visit, args[1])
    if (list.length === 0)
      throw new InterpreterRuntimeError(`Array.${direction} of an empty array with no initial value.`)
    return list[direction](visit)
  }

export const arrayMethods: Methods<List> = {
  join,
  includes,
  indexOf: standard(undefined, "start index"),
  lastIndexOf: standard(undefined, "start index"),
  at: standard("index"),
  slice: standard("start", "end"),
  // Starting from a copy leaves the list unchanged and lets it be joined to itself. Only arrays
  // are spread, by one level; other arguments are added whole.
  concat: (list, args) => args.reduce<List>((all, arg) => append(all, Array.isArray(arg) ? arg : [arg]), [...list]),
  flat: standard("depth"),
  reverse: (list) => list.toReversed(),
  toReversed: (list) => list.toReversed(),
  sort: (list, [comparator]) => sortArray(list, comparator),
  toSorted: (list, [comparator]) => sortArray(list, comparator),
  with: replaced,
  push: inserting(0, (list, args) => append(list, args).length),
  unshift: inserting(0, (list, args) => {
    // With a count of 0 nothing is removed: the list is emptied, then gets the new values followed
    // by the old ones.
    splice(list, [0, 0, ...args])
    return list.length
  }),
  pop: standard(),
  shift: standard(),
  splice: inserting(2, (list, args, name) => {
    // These checks are made here because the splice above doesn't make them, and they must come
    // before it starts to cut the list.
    requireNumber(args[0], name, "start")
    requireNumber(args[1], name, "delete count")
    return splice(list, args)
  }),
  fill: inserting(0, standard(undefined, "start", "end")),
  copyWithin: standard("target index", "start", "end"),
  // An array, where the language gives an iterator; the same goes for the next two.
  keys: (list) => [...list.keys()],
  values: (list) => [...list],
  entries: (list) => Array.from(list.entries()),
  map: visiting((list, visit) => list.map(visit)),
  flatMap: visiting((list, visit) => list.flatMap(visit)),
  filter: visiting((list, visit) => list.filter(visit)),
  find: visiting((list, visit) => list.find(visit)),
  findIndex: visiting((list, visit) => list.findIndex(visit)),
  findLast: visiting((list, visit) => list.findLast(visit)),
  findLastIndex: visiting((list, visit) => list.findLastIndex(visit)),
  some: visiting((list, visit) => list.some(visit)),
  every: visiting((list, visit) => list.every(visit)),
  forEach: visiting((list, visit) => list.forEach(visit)),
  reduce: reducing("reduce"),
  reduceRight: reducing("reduceRight"),
}

const from = (args: Args): Value => {
  const [value] = args
  if (args.length > 1)
    throw unsupportedSyntax(
      "Array.from(...) does not support a map function in RivuZidi; call .map() on the result instead.",
    )
  const items = spreadItems(value)
  // Copied, so that `Array.from(list)` gives a new list and not the given one.
  if (items) return [...items]
  boundedData(value, "Array.from input")
  // Places without a value become undefined: an object with length 2 and only "0" set to "a" gives
  // ["a", undefined].
  if (isData(value) && typeof value["length"] === "number") return Array.from(value as unknown as ArrayLike<Value>)
  throw new InterpreterRuntimeError("Array.from expects an array, string, Map, Set, or array-like value.")
}

export const arrayStatics: Members = {
  isArray: ([value]) => Array.isArray(value),
  of: (args) => [...args],
  from,
}
