import { assert, it } from "vitest"
import { isOverflow, usable } from "./overflow.ts"

it("a conversation may fill what the answer leaves of the context", () => {
  const cases = [
    [{ context: 0, output: 8000 }, {}, 0],
    [{ context: 200_000, output: 8000 }, { reserved: 50_000 }, 192_000],
    [{ context: 400_000, input: 272_000, output: 32_000 }, {}, 252_000],
    [{ context: 400_000, input: 272_000, output: 32_000 }, { reserved: 50_000 }, 222_000],
    [{ context: 20_000, input: 10_000, output: 32_000 }, {}, 0],
  ] as const
  for (const [limit, compaction, expected] of cases)
    assert.strictEqual(usable({ cfg: { compaction }, model: { limit } }), expected)
})

it("an answer that fills it is noticed, unless nobody wants to know", () => {
  const tokens = { input: 150_000, output: 2000, reasoning: 9000, cache: { read: 30_000, write: 10_000 } }
  const model = { limit: { context: 200_000, output: 8000 } }
  const overflows = (more: object, cfg = {}) => isOverflow({ cfg, model, tokens: { ...tokens, ...more } })
  assert.isTrue(overflows({}))
  assert.isTrue(overflows({ total: 0 }))
  assert.isFalse(overflows({ total: 191_999 }))
  assert.isFalse(overflows({}, { compaction: { auto: false } }))
  assert.isFalse(isOverflow({ cfg: {}, tokens, model: { limit: { context: 0, output: 8000 } } }))
})
