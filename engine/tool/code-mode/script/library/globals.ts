/** All names that a script finds. */
import { type Args, type Namespace, ToolReference, type Value } from "../value/Value.ts"
import { arrayStatics } from "./arrays.ts"
import { constructMap, constructSet } from "./collections.ts"
import { consoleNamespace } from "./console.ts"
import { converters } from "./converters.ts"
import { constructDate, dateStatics } from "./dates.ts"
import { errors } from "./errorConstructor.ts"
import { jsonStatics } from "./json.ts"
import { namespace } from "./members.ts"
import { mathMembers } from "./numbers.ts"
import { objectNamespace } from "./objects.ts"
import { promiseNamespace, type Settling } from "./promises.ts"
import { constructRegExp } from "./regularExpressions.ts"
import { constructURL, constructURLSearchParams, urlStatics } from "./urls.ts"

/**
 * What the namespaces need from the running program: keys lists the names below a path of tools
 * for Object.keys, log takes the lines of the console, and the inherited functions wait for
 * promises.
 */
export interface Surroundings extends Settling {
  readonly keys: (path: ReadonlyArray<string>) => ReadonlyArray<string>
  readonly log: (line: string) => void
}

/**
 * Pairs each value with the name it carries itself, ready for Object.fromEntries.
 */
const named = <A extends { readonly name: string }>(values: ReadonlyArray<A>) =>
  values.map((value): [string, A] => [value.name, value])

/**
 * If two values bore one name, the later would win, so converters and errors go over the
 * namespaces. The four namespaces without members still make their names known: reading a member
 * gives a function that throws when it is called.
 */
export const globals = (surroundings: Surroundings): Readonly<Record<string, Value>> => ({
  tools: new ToolReference([]),
  undefined,
  NaN,
  Infinity,
  ...Object.fromEntries<Value>([
    ...named<Namespace>([
      promiseNamespace(surroundings),
      objectNamespace(surroundings.keys),
      consoleNamespace(surroundings.log),
      namespace("Math", mathMembers),
      namespace("JSON", jsonStatics),
      namespace("Array", arrayStatics),
      namespace("Date", dateStatics),
      namespace("URL", urlStatics),
      ...["RegExp", "Map", "Set", "URLSearchParams"].map((name) => namespace(name)),
    ]),
    ...named(converters),
    ...named(errors),
  ]),
})

/** What `new` makes. */
export const valueConstructors: Readonly<Record<string, (args: Args) => Value>> = {
  Date: constructDate,
  RegExp: constructRegExp,
  // Just the first argument counts here, and a missing one is undefined. The constructors that get
  // the whole list also look at its length.
  Map: ([init]) => constructMap(init),
  Set: ([init]) => constructSet(init),
  URL: constructURL,
  URLSearchParams: ([init]) => constructURLSearchParams(init),
}
