import type { JsonSchema } from "./JsonSchema.ts"

/** A switch in a query, as its decoder takes it. */
export const QueryBooleanOpenApi: JsonSchema = {
  anyOf: [{ type: "boolean" }, { type: "string", enum: ["true", "false"] }],
}

const number: JsonSchema = { type: "number" }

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
  "GET /api/session limit": number,
  "GET /api/session start": number,
  "GET /api/session roots": QueryBooleanOpenApi,
  "GET /api/session/{sessionID}/message limit": number,
}
