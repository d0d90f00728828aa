// Query parameters are declared as the texts that they are in a URL. The API document gives what they stand for.
import type { JsonSchema } from "./json-schema.ts"

/**
 * One object for many entries, as is the next. Whoever puts an entry into a document must copy it
 * first.
 */
const number = { type: "number" }
const QueryBooleanOpenApi = { anyOf: [{ type: "boolean" }, { type: "string", enum: ["true", "false"] }] }

/**
 * Keys are the method, the path with its braces, and the parameter's name, with single spaces
 * between them. The lookup is exact, so a key must follow a renamed route. A query parameter
 * without an entry keeps its declared schema, less the null.
 */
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
