import { Schema } from "effect"

/** A prompt steers the agent at its next step, or waits in a queue until the agent has nothing left to do. */
export const Delivery = Schema.Literals(["steer", "queue"]).annotate({ identifier: "Session.Delivery" })
export type Delivery = typeof Delivery.Type
