import * as z from "zod"

/** The `schemaVersion` of every request and every answer. */
export const VANTELO_DESKTOP_API_VERSION = 1

export const apiVersionSchema = z.literal(VANTELO_DESKTOP_API_VERSION)

/**
 * A failure tells its code and nothing else: the cause stays in the main process. The codes of an area are a closed list
 * that begins with "INVALID_REQUEST".
 */
export const errorOf = <const Codes extends readonly ["INVALID_REQUEST", ...string[]]>(codes: Codes) =>
  z.object({ code: z.enum(codes) })

/** The failure arm of an answer. Areas whose records are strict add `.strict()` to the error and to this arm. */
export const failureOf = <Error extends z.ZodType<{ code: string }>>(error: Error) =>
  z.object({ schemaVersion: apiVersionSchema, ok: z.literal(false), error })

const successOf = <Data extends z.ZodType>(data: Data) =>
  z.object({ schemaVersion: apiVersionSchema, ok: z.literal(true), data })

type Failure = ReturnType<typeof failureOf<z.ZodType<{ code: string }>>>

/** An answer is a success with its data or one of the area's failures, told apart by `ok`. */
export const responseOf = <Data extends z.ZodType, Arm extends Failure>(data: Data, failure: Arm) =>
  z.discriminatedUnion("ok", [successOf(data), failure])

/** An answer whose success arm refuses fields that it doesn't list. */
export const strictResponseOf = <Data extends z.ZodType, Arm extends Failure>(data: Data, failure: Arm) =>
  z.discriminatedUnion("ok", [successOf(data).strict(), failure])
