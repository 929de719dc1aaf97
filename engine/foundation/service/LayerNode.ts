/**
 * The graph of services. Every service declares one node beside its implementation: the layer that builds it and the
 * nodes that this layer needs. `compile` turns a tree of nodes into one layer; `hoist` lifts the nodes of one tag out of
 * a tree, so that they can be built once and shared between trees.
 *
 * Import it as a namespace: `import * as LayerNode from "./LayerNode.ts"`.
 */
import { type Context, Layer } from "effect"

/** Marks the nodes that belong together. Two nodes share a tag only if they were made through the same tag value. */
export interface Tag<Name extends string = string> {
  readonly name: Name
}

declare const Types: unique symbol

interface Common<ROut, E> {
  readonly name: string
  readonly dependencies: ReadonlyArray<Any>
  /** Exists for the compiler only: what a layer of this node provides and how building it can fail. */
  readonly [Types]?: { readonly provides: (services: ROut) => void; readonly error: E }
}

export interface ServiceNode<ROut, E = never> extends Common<ROut, E> {
  readonly kind: "layer"
  /** Absent for a node that provides no service of its own. */
  readonly service?: Context.Key<any, any>
  readonly implementation: Layer.Layer<ROut, E, any>
  readonly tag?: Tag
}

/** Stands for a service that a replacement must supply when the tree is compiled. */
export interface UnboundNode<ROut> extends Common<ROut, never> {
  readonly kind: "unbound"
  readonly service: Context.Key<any, any>
  readonly tag: Tag
}

/** Collects nodes. Wherever nodes are compiled, a group counts as its members, in order. */
export interface GroupNode<ROut, E = never> extends Common<ROut, E> {
  readonly kind: "group"
}

export type Node<ROut, E = never> = ServiceNode<ROut, E> | UnboundNode<ROut> | GroupNode<ROut, E>
export type Any = Node<never, unknown>

export type Provides<N> = N extends { readonly [Types]?: { readonly provides: (services: infer ROut) => void } }
  ? ROut
  : never
export type Failure<N> = N extends { readonly [Types]?: { readonly error: infer E } } ? E : never

type AnyLayer = Layer.Layer<never, any, any>

/** A node to replace and what takes its place: a node of the same name and tag, or the bare layer of its service. */
export type Replacement = readonly [source: Any, replacement: Any | AnyLayer]

type Identity<ROut> =
  | { readonly service: Context.Key<ROut, any>; readonly name?: never }
  | { readonly service?: never; readonly name: string }

/** What a node is made of. The compiler refuses a layer that needs a service which none of `deps` provides. */
export type Declaration<ROut, E, Deps extends ReadonlyArray<Any>> = Identity<NoInfer<ROut>> & {
  readonly layer: Layer.Layer<ROut, E, Provides<Deps[number]>>
  readonly deps: Deps
}

export const make = <ROut, E, const Deps extends ReadonlyArray<Any>>(
  declaration: Declaration<ROut, E, Deps> & { readonly tag?: Tag },
): ServiceNode<ROut, E | Failure<Deps[number]>> => ({
  kind: "layer",
  name: declaration.service?.key ?? declaration.name ?? "",
  ...(declaration.service && { service: declaration.service }),
  implementation: declaration.layer,
  dependencies: declaration.deps,
  ...(declaration.tag && { tag: declaration.tag }),
})

export const unbound = <Id>(service: Context.Key<Id, any>, tag: Tag): UnboundNode<Id> => ({
  kind: "unbound",
  name: service.key,
  service,
  dependencies: [],
  tag,
})

export const group = <const Members extends ReadonlyArray<Any>>(
  members: Members,
): GroupNode<Provides<Members[number]>, Failure<Members[number]>> => ({
  kind: "group",
  name: "group",
  dependencies: members,
})

type Maker = <ROut, E, const Deps extends ReadonlyArray<Any>>(
  declaration: Declaration<ROut, E, Deps>,
) => ServiceNode<ROut, E | Failure<Deps[number]>>

/** Declares tags, each with the tags whose nodes its own nodes may depend on, and gives every tag a node maker. */
export const tags = <const Parents extends Readonly<Record<string, ReadonlyArray<string>>>>(parents: Parents) => {
  const names = Object.keys(parents) as Array<keyof Parents & string>
  const values = Object.fromEntries(names.map((name) => [name, { name }])) as {
    readonly [Name in keyof Parents & string]: Tag<Name>
  }
  const maker =
    (tag: Tag): Maker =>
    (declaration) =>
      make({ ...declaration, tag })
  return {
    values,
    make: Object.fromEntries(names.map((name) => [name, maker(values[name])])) as {
      readonly [Name in keyof Parents & string]: Maker
    },
  }
}

type Resolve = (node: Any) => Any
type Visit<A> = (node: Any, next: (node: Any) => A) => A

const itself: Resolve = (node) => node

/** Visits a tree depth first, every node once: a node reachable over several paths has one result. */
const walk = <A>(root: Any, visit: Visit<A>, memo = new Map<Any, A>(), resolve = itself): A => {
  const path: Array<Any> = []
  const enter = (unresolved: Any): A => {
    const node = resolve(unresolved)
    if (memo.has(node)) return memo.get(node) as A
    if (path.includes(node)) throw new Error(cycleMessage(path, node))
    path.push(node)
    const result = visit(node, enter)
    memo.set(node, result)
    path.pop()
    return result
  }
  return enter(root)
}

const cycleMessage = (path: ReadonlyArray<Any>, repeated: Any) =>
  `Cycle detected in layer tree: ${[...path.slice(path.indexOf(repeated)), repeated].map((node) => node.name).join(" -> ")}`

type ReplacementMap = ReadonlyMap<string, Any>

const resolveWith =
  (map: ReplacementMap): Resolve =>
  (node) =>
    map.get(node.name) ?? node

/** Unchanged subtrees stay the same objects, for a layer is built once per node object. */
const withDependencies = (node: Any, dependencies: ReadonlyArray<Any>): Any =>
  dependencies.every((dependency, index) => dependency === node.dependencies[index]) ? node : { ...node, dependencies }

const rebuild: Visit<Any> = (node, next) => withDependencies(node, node.dependencies.map(next))

const rewriteReplacementDependencies = (root: Any, map: ReplacementMap): Any => {
  if (map.size === 0) return root
  const resolve = resolveWith(map)
  return walk(root, rebuild, new Map(), (node) => (node === root ? root : resolve(node)))
}

const isLayer = (value: Any | AnyLayer): value is AnyLayer => Layer.isLayer(value)

const replacementNode = ([source, replacement]: Replacement): Any => {
  if (!isLayer(replacement)) return replacement
  const { name, service, tag } = source as ServiceNode<never>
  return {
    kind: "layer",
    name,
    implementation: replacement,
    dependencies: [],
    ...(service && { service }),
    ...(tag && { tag }),
  }
}

const tagOf = (node: Any) => (node.kind === "group" ? undefined : node.tag)

const checkedReplacement = (pair: Replacement): Any => {
  const [source] = pair
  const node = replacementNode(pair)
  if (node.name !== source.name) throw new Error(`Cannot replace ${source.name} with ${node.name}`)
  if (tagOf(node) !== tagOf(source)) throw new Error(`Cannot replace ${source.name} across tags`)
  return node
}

const replacementMapFrom = (replacements: ReadonlyArray<Replacement> = []): ReplacementMap => {
  const map = new Map<string, Any>()
  for (const pair of replacements) {
    const node = rewriteReplacementDependencies(checkedReplacement(pair), map)
    const latest = new Map([[node.name, node]])
    for (const [name, earlier] of map) map.set(name, rewriteReplacementDependencies(earlier, latest))
    map.set(node.name, node)
  }
  return map
}

const provideAll = (layer: AnyLayer, [first, ...rest]: ReadonlyArray<AnyLayer>): AnyLayer =>
  first ? Layer.provide(layer, [first, ...rest]) : layer

const layersOf: Visit<ReadonlyArray<AnyLayer>> = (node, next) => {
  if (node.kind === "unbound") throw new Error(`Unbound layer node: ${node.name}`)
  const dependencies = node.dependencies.flatMap(next)
  return node.kind === "group" ? dependencies : [provideAll(node.implementation, dependencies)]
}

const layersIn = (root: Any, resolve: Resolve) => walk(root, layersOf, new Map<Any, ReadonlyArray<AnyLayer>>(), resolve)

/**
 * One layer with the services of every node of `root` (the members, when it is a group). Each member also sees the
 * services of the members before it; what a node depends on stays private to that node.
 */
export const compile = <ROut, E>(
  root: Node<ROut, E>,
  replacements?: ReadonlyArray<Replacement>,
): Layer.Layer<ROut, E> =>
  layersIn(root as Any, resolveWith(replacementMapFrom(replacements))).reduce<AnyLayer>(
    (before, layer) => Layer.provideMerge(layer, before),
    Layer.empty,
  ) as Layer.Layer<ROut, E>

/** Replacements have copies of the nodes that they lean on. Those stand for the same service. */
const implementationOf = (node: Any) => (node.kind === "layer" ? node.implementation : node)

/**
 * Takes the nodes of `tag` out of a tree. `node` is the tree without them, `hoisted` the group of those taken out. Both
 * carry the replacements already and are compiled without them.
 */
export const hoist = <ROut, E>(root: Node<ROut, E>, tag: Tag, replacements?: ReadonlyArray<Replacement>) => {
  const resolve = resolveWith(replacementMapFrom(replacements))
  const rewritten = new Map<Any, Any>()
  const lifted = new Map<string, { readonly source: Any; readonly node: Any }>()
  const lift = (source: Any): Any => {
    const present = lifted.get(source.name)
    if (present && implementationOf(present.source) !== implementationOf(source))
      throw new Error(`Tag ${tag.name} has conflicting implementations for ${source.name}`)
    if (!present) lifted.set(source.name, { source, node: walk(source, rebuild, rewritten, resolve) })
    return group([])
  }
  const node = walk<Any>(
    root as Any,
    (node, next) => (tagOf(node) === tag ? lift(node) : rebuild(node, next)),
    new Map(),
    resolve,
  )
  return {
    node: node as Node<ROut, E>,
    hoisted: group([...lifted.values()].map(({ node }) => node)) as GroupNode<any, E>,
  }
}

/** Whether a tree still holds that placeholder. Replacements are not asked. */
export const hasUnbound = (root: Any, placeholder: Any): boolean => {
  if (placeholder.kind !== "unbound") throw new Error(`Cannot check non-unbound layer node: ${placeholder.name}`)
  return walk<boolean>(root, (node, next) => node === placeholder || node.dependencies.some(next))
}
