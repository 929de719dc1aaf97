import * as z from "zod"
import type { EventChannel } from "./channel.ts"

const loopback = /^http:\/\/(?:127\.0\.0\.1|localhost|\[::1\])(?::[1-9]\d{0,4})?\/?$/

/** Where the engine's server listens, and what it asks of those who call it. */
export type ServerReadyData = z.infer<typeof serverReadyDataSchema>
export const serverReadyDataSchema = z.strictObject({
  url: z
    .string()
    .refine((url) => loopback.test(url) && URL.canParse(url), "Sidecar URL must use HTTP on a loopback host"),
  username: z.string().nullable(),
  password: z.string().nullable(),
})

/** Sent to every window when the engine's server has changed. */
export const VANTELO_SIDECAR_CONNECTION_EVENT = {
  name: "vantelo:sidecar-connection:event",
  payload: serverReadyDataSchema,
} as const satisfies EventChannel
