/*
 * Holds the schemas that take the place of generated ones for query parameters. A key is the
 * upper-case method, the path as the document writes it and the parameter's name, parted by single
 * spaces; matchLegacyOpenApi builds the same text and uses a clone of the entry it finds. A key
 * that matches no parameter changes nothing and raises no error.
 */
import type { JsonSchema } from "./JsonSchema.ts"

/** A switch in a query, as its decoder takes it. */
export const QueryBooleanOpenApi: JsonSchema = {
  anyOf: [{ type: "boolean" }, { type: "string", enum: ["true", "false"] }],
}

const number: JsonSchema = { type: "number" }
/**
 * Starts at 1, so a limit of 0 lies outside. The message and history limits under /api spread it
 * and add a maximum.
 */
const positive: JsonSchema = { type: "integer", minimum: 1 }

/** Numbers and switches travel as text. These say what the text stands for. */
export const QueryParameterSchemas: Readonly<Record<string, JsonSchema>> = {
  "GET /experimental/session start": number,
  "GET /experimental/session roots": QueryBooleanOpenApi,
  "GET /experimental/session archived": QueryBooleanOpenApi,
  "GET /experimental/session cursor": number,
  "GET /experimental/session limit": number,
  "GET /find/file limit": { type: "integer", minimum: 1, maximum: 200 },
  "GET /session start": number,
  "GET /session roots": QueryBooleanOpenApi,
  "GET /session limit": number,
  "GET /session/{sessionID}/message limit": { type: "integer", minimum: 0, maximum: Number.MAX_SAFE_INTEGER },
  "GET /vcs/diff context": { type: "integer", minimum: 0 },
  "GET /api/fs/find limit": positive,
  "GET /api/session limit": positive,
  "GET /api/session/{sessionID}/message limit": { ...positive, maximum: 200 },
  "GET /api/session/{sessionID}/history limit": { ...positive, maximum: 100 },
  "GET /api/session/{sessionID}/history after": { type: "integer", minimum: 0 },
  "GET /api/session/{sessionID}/event after": { type: "integer", minimum: 0 },
}
