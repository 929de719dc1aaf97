/*
 * Checks that `Model` validates its defaults on construction and that `update` touches only the
 * named fields.
 */
import { assert, describe, it } from "vitest"
import { Model, ModelDefaults, ModelLimits } from "./Model.ts"
import { plainRoute } from "./testing/plainRoute.ts"

describe("a model", () => {
  const model = Model.make({
    id: "m",
    provider: "p",
    route: plainRoute,
    defaults: { limits: ModelLimits.make({ context: 8192 }) },
  })

  it("checks its defaults and makes records of them", () => {
    assert.instanceOf(model.defaults, ModelDefaults)
    // The cast gets the wrong type past the compiler, so that the check at run time is what
    // throws.
    const limits = { context: "large" } as never
    assert.throws(() => Model.make({ ...model, defaults: { limits } }))
  })

  it("changes only what a patch names, even to nothing", () => {
    assert.strictEqual(Model.update(model, {}), model)
    const gemini = Model.update(model, { compatibility: { toolSchema: "gemini" } })
    // The untouched defaults stay the same object, though the model is built anew.
    assert.strictEqual(gemini.defaults, model.defaults)
    assert.isUndefined(Model.update(gemini, { defaults: undefined }).defaults)
  })
})
