/*
 * Builds small trees from three string services and reads what comes out of them. A value made by
 * `built` spells out the services that its layer found, as in `B(A())`, so one string shows which
 * implementation reached which node. Where a log is kept, it shows the order of building and
 * whether a layer was shared. Mistakes in a tree are checked by the message thrown while it is
 * compiled or hoisted, before a layer is built.
 */
import { assert, describe, it } from "@effect/vitest"
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "./LayerNode.ts"
import { makeGlobalNode, makeLocationNode, tags } from "./Node.ts"

/**
 * The key becomes the name of the node, and replacements, lifting and error messages go by that
 * name.
 */
class A extends Context.Service<A, string>()("A") {}
class B extends Context.Service<B, string>()("B") {}
class C extends Context.Service<C, string>()("C") {}

/**
 * A layer that writes down when it is built, and provides its own name with those of the services that it found. Its type
 * hides what it needs: the graph has to bring that at run time.
 */
const built = <Id>(
  log: Array<string>,
  service: Context.Service<Id, string>,
  ...needs: ReadonlyArray<Context.Service<any, string>>
) =>
  Layer.effect(
    service,
    Effect.gen(function* () {
      // Reading comes before the log entry, so a layer that lacks a service fails here and leaves
      // no entry.
      const found = yield* Effect.all(needs)
      log.push(service.key)
      return `${service.key}(${found.join()})`
    }),
  ) as Layer.Layer<Id>

/**
 * A service is itself an effect that yields its value. The cast only quiets the types: if the
 * layer doesn't provide the service, running this fails.
 */
const valueOf = <Id>(service: Context.Service<Id, string>, layer: Layer.Layer<any, any>) =>
  Effect.provide(service, layer as Layer.Layer<Id>)

describe("compile", () => {
  it.effect("builds a shared dependency once, before those that need it, and keeps it private", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const a = makeGlobalNode({ service: A, layer: built(log, A), deps: [] })
      // Nested groups flatten to their members, so `b` gets the same layer object for A that `c`
      // gets directly. That identity is what lets A be built once.
      const b = makeGlobalNode({ service: B, layer: built(log, B, A), deps: [LayerNode.group([LayerNode.group([a])])] })
      const c = makeGlobalNode({ service: C, layer: built(log, C, A, B), deps: [a, b] })
      const context = yield* Layer.build(LayerNode.compile(LayerNode.group([b, LayerNode.group([]), c])))
      assert.deepStrictEqual(log, ["A", "B", "C"])
      assert.strictEqual(Context.get(context, C), "C(A(),B(A()))")
      // A was provided to B and C but not merged into the result.
      assert.isUndefined(Context.getOrUndefined(context as Context.Context<any>, A))
    }),
  )

  it.effect("lets a member see the members before it", () =>
    Effect.gen(function* () {
      const a = makeGlobalNode({ service: A, layer: built([], A), deps: [] })
      // Neither node declares a dependency, so only the order in the group can bring A to B.
      const b = makeGlobalNode({ service: B, layer: built([], B, A), deps: [] })
      assert.strictEqual(yield* valueOf(B, LayerNode.compile(LayerNode.group([a, b]))), "B(A())")
      const exit = yield* Effect.exit(valueOf(B, LayerNode.compile(LayerNode.group([b, a]))))
      assert.strictEqual(exit._tag, "Failure")
    }),
  )
})

describe("replacements", () => {
  const services: Readonly<Record<string, Context.Service<any, string>>> = { A, B, C }
  // The layer reads just the services named by `deps`. Each call makes a new node with a new
  // layer, so `node("B", a)` below is not the same as `b`.
  const node = (name: string, ...deps: ReadonlyArray<LayerNode.Any>) => {
    const layer = built([], services[name]!, ...deps.map((dependency) => services[dependency.name]!))
    return makeGlobalNode({ service: services[name]!, layer, deps })
  }
  const a = node("A")
  const b = node("B", a)
  const c = node("C", b)

  // Without replacements the result would be `C(B(A()))`. In the third case the new B still points
  // at the old A when it is registered; adding the later pair rewrites it, which gives
  // `C(B(late))`. In the fourth, the new B is rewritten on entry, by the pair already there.
  it.effect.each<[string, ReadonlyArray<LayerNode.Replacement>, string]>([
    ["a bare layer", [[a, Layer.succeed(A, "bare")]], "C(B(bare))"],
    [
      "the later of two",
      [
        [a, Layer.succeed(A, "first")],
        [a, Layer.succeed(A, "second")],
      ],
      "C(B(second))",
    ],
    [
      "one that needs a later one",
      [
        [b, node("B", a)],
        [a, Layer.succeed(A, "late")],
      ],
      "C(B(late))",
    ],
    [
      "one that needs an earlier one",
      [
        [a, Layer.succeed(A, "early")],
        [b, node("B", a)],
      ],
      "C(B(early))",
    ],
  ])("takes %s", ([, replacements, expected]) =>
    Effect.gen(function* () {
      assert.strictEqual(yield* valueOf(C, LayerNode.compile(c, replacements)), expected)
      // The root is global too, so it is lifted whole. It carries the replacements already, and
      // the next compile gets none.
      const hoisted = LayerNode.hoist(c, tags.values.global, replacements).hoisted
      assert.strictEqual(yield* valueOf(C, LayerNode.compile(hoisted)), expected)
    }),
  )

  it("refuses another name and another tag", () => {
    // A string given to `assert.throws` must occur in the error's message.
    assert.throws(() => LayerNode.compile(c, [[a, b]]), "Cannot replace A with B")
    const local = makeLocationNode({ service: A, layer: Layer.succeed(A, ""), deps: [] })
    assert.throws(() => LayerNode.compile(c, [[a, local]]), "Cannot replace A across tags")
  })
})

describe("hoist", () => {
  it.effect("lifts the global nodes out of a tree, to be built once for several directories", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const a = makeGlobalNode({ service: A, layer: built(log, A), deps: [] })
      const b = makeGlobalNode({ service: B, layer: built(log, B, A), deps: [a] })
      // A is lifted only because `c` names it directly. As a mere dependency of `b` it would stay
      // inside that node.
      const c = makeLocationNode({ service: C, layer: built(log, C, B), deps: [b, a] })
      const { node, hoisted } = LayerNode.hoist(c, tags.values.global)
      assert.deepStrictEqual(
        hoisted.dependencies.map(({ name }) => name),
        ["B", "A"],
      )
      const shared = yield* Layer.build(LayerNode.compile(hoisted))
      // `Layer.fresh` keeps the two runs from sharing C, while A and B come from the context built
      // above. Hence the log has C twice and the others once.
      const perDirectory = valueOf(C, Layer.fresh(LayerNode.compile(node))).pipe(Effect.provideContext(shared))
      assert.deepStrictEqual(yield* Effect.all([perDirectory, perDirectory]), ["C(B(A()))", "C(B(A()))"])
      assert.deepStrictEqual(log, ["A", "B", "C", "C"])
      assert.deepStrictEqual(LayerNode.hoist(node, tags.values.global).hoisted.dependencies, [])
    }),
  )

  it("takes one service of two replacements that lean on it", () => {
    const a = makeGlobalNode({ service: A, layer: Layer.succeed(A, ""), deps: [] })
    const b = makeGlobalNode({ service: B, layer: built([], B, A), deps: [a] })
    const local = makeLocationNode({ service: C, layer: built([], C, B), deps: [b] })
    // Replacing A makes a copy of `b` under the new C, while the group still holds the original.
    // Both have the same implementation, so they count as one B and don't conflict.
    const { hoisted } = LayerNode.hoist(LayerNode.group([local, b]), tags.values.global, [
      [a, Layer.succeed(A, "replaced")],
      [local, makeLocationNode({ service: C, layer: built([], C, B), deps: [b] })],
    ])
    assert.deepStrictEqual(
      hoisted.dependencies.map(({ name }) => name),
      ["B"],
    )
  })

  it("refuses two implementations of one service", () => {
    // Implementations are compared by identity, so two layers with equal values still conflict.
    const one = () => makeGlobalNode({ service: A, layer: Layer.succeed(A, ""), deps: [] })
    assert.throws(
      () => LayerNode.hoist(LayerNode.group([one(), one()]), tags.values.global),
      "Tag global has conflicting implementations for A",
    )
  })
})

describe("mistakes in the graph", () => {
  it("a missing dependency is refused by the compiler", () => {
    const a = makeGlobalNode({ service: A, layer: Layer.succeed(A, ""), deps: [] })
    // Unlike `built`, this layer keeps its need for A in its type, which the check below relies
    // on.
    const needsA = { service: B, layer: Layer.effect(B, A) }
    // @ts-expect-error: no dependency provides A
    // @effect-diagnostics-next-line missingLayerContext:off
    assert.strictEqual(makeGlobalNode({ ...needsA, deps: [] }).name, "B")
    assert.strictEqual(makeGlobalNode({ ...needsA, deps: [a] }).name, "B")
  })

  it("names the services of a cycle", () => {
    // The node keeps this very array, so pushing `b` later closes the cycle.
    const deps: Array<LayerNode.Any> = []
    const a = makeGlobalNode({ service: A, layer: Layer.succeed(A, ""), deps })
    const b = makeGlobalNode({ service: B, layer: Layer.succeed(B, ""), deps: [a] })
    deps.push(b)
    const entrance = makeGlobalNode({ service: C, layer: Layer.succeed(C, ""), deps: [a] })
    // The path is C, A, B when A comes up again. The message starts at the first A and leaves out
    // the entrance.
    assert.throws(() => LayerNode.compile(entrance), "Cycle detected in layer tree: A -> B -> A")
    assert.throws(() => LayerNode.hoist(entrance, tags.values.global), "Cycle detected in layer tree: A -> B -> A")
  })

  it("refuses a placeholder that nobody filled", () => {
    const placeholder = LayerNode.unbound(A, tags.values.global)
    const root = makeGlobalNode({ service: B, layer: Layer.succeed(B, ""), deps: [LayerNode.group([placeholder])] })
    assert.isTrue(LayerNode.hasUnbound(root, placeholder))
    // Placeholders are told apart by identity, so another one for the same service isn't found.
    assert.isFalse(LayerNode.hasUnbound(root, LayerNode.unbound(A, tags.values.global)))
    assert.throws(() => LayerNode.hasUnbound(root, root), "Cannot check non-unbound layer node: B")
    assert.throws(() => LayerNode.compile(root), "Unbound layer node: A")
    // The bare layer takes over the placeholder's name and tag, and so passes both replacement
    // checks.
    assert.doesNotThrow(() => LayerNode.compile(root, [[placeholder, Layer.succeed(A, "")]]))
  })
})
