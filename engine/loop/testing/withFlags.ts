import { Effect, Layer } from "effect"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"

/** An engine with these features switched on or off, for the replacements of a test. */
export const withFlags = (changes: Partial<RuntimeFlags.Interface>) =>
  [
    RuntimeFlags.node,
    Layer.effect(
      RuntimeFlags.Service,
      Effect.map(Effect.provide(RuntimeFlags.Service, RuntimeFlags.layer), (flags) => ({ ...flags, ...changes })),
    ),
  ] as const
