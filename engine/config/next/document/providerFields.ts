/** How providers and models are called. The catalogue and the configuration say it in the same words. */
import { Schema } from "effect"
import { optionalOmitted } from "../../../foundation/event/optionalOmitted.ts"

const { Literal, Record, String, Unknown } = Schema

const settings = Record(String, Unknown)

/** The fields by which a provider is called, for models with their own way too. */
export const apiFields = {
  /** Through a client package of the model SDK. */
  aisdk: {
    type: Literal("aisdk"),
    package: String,
    url: optionalOmitted(String),
    settings: optionalOmitted(settings),
  },
  /** Nobody named a client package. */
  native: { type: Literal("native"), url: optionalOmitted(String), settings },
}

/** What goes with every call. */
export const requestFields = { headers: Record(String, String), body: Record(String, Schema.Json) }
