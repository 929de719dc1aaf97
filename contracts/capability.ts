import * as z from "zod"

/** Whether an action is possible now, and if not, why: pages show the reason beside the disabled button. */
export const capabilityOf = <Reason extends z.ZodType<string>>(reason: Reason) =>
  z.discriminatedUnion("available", [
    z.strictObject({ available: z.literal(true) }),
    z.strictObject({ available: z.literal(false), reason }),
  ])
