// Rewrites one operation of the API document: its body, its answers and its parameters.
import { allowNull } from "./components.ts"
import { type Components, type JsonSchema, reference, referredName, resolve, stripOptionalNull } from "./json-schema.ts"
import { QueryParameterSchemas } from "./query-parameters.ts"

type Content = Record<string, { schema?: JsonSchema }>

interface Response {
  description?: string
  content?: Content
}

export interface Operation {
  security?: unknown
  parameters?: Array<{ name: string; in: string; schema?: JsonSchema }>
  requestBody?: { required?: boolean; content?: Content }
  responses: Record<string, Response>
}

const JSON_TYPE = "application/json"

/**
 * The slash in the prefix matters: "/api/session" belongs here, "/apis" does not.
 */
const isV2ApiPath = (path: string) => path === "/api" || path.startsWith("/api/")

/** Fields of a body in which null has a meaning. */
const nullableFields: Record<string, ReadonlyArray<string>> = {
  "POST /experimental/workspace": ["branch", "extra"],
  "POST /experimental/workspace/warp": ["id"],
}

/**
 * The component that describes one event of each stream, by method and path.
 */
const streams: Record<string, string> = {
  "GET /event": "Event",
  "GET /global/event": "GlobalEvent",
  "GET /api/event": "V2Event",
}

const prompts = ["POST /session/{sessionID}/message", "POST /session/{sessionID}/command"]

/** The first of `components` stands for them all. */
const legacyErrors = [
  { status: "400", description: "Bad request", components: ["BadRequestError", "InvalidRequestError"] },
  { status: "404", description: "Not found", components: ["NotFoundError"] },
] as const

const response = (description: string, type: string, component: string): Response => ({
  description,
  content: { [type]: { schema: reference(component) } },
})

/** An error without a body, as the socket of a terminal answers it, stays without one. */
const normalizeLegacyErrorResponses = ({ responses }: Operation) => {
  delete responses["401"]
  for (const { status, description, components } of legacyErrors) {
    // Answers are recognized by the component they refer to, so this relies on the names that
    // normalizeComponentNames leaves. No JSON content gives undefined, which matches nothing, and
    // the answer is kept.
    const name = referredName(responses[status]?.content?.[JSON_TYPE]?.schema)
    // A 400 that refers to InvalidRequestError thus ends up referring to BadRequestError.
    if (components.some((each) => each === name)) responses[status] = response(description, JSON_TYPE, components[0])
  }
}

/**
 * Runs for paths under /api too, since one of the streams is there.
 */
const normalizeLegacyOperation = (route: string, { responses }: Operation) => {
  if (route === "POST /experimental/console/switch") delete responses["400"]
  const answer = responses["200"]?.content?.[JSON_TYPE]
  if (answer && prompts.includes(route)) {
    const properties = { info: reference("AssistantMessage"), parts: { type: "array", items: reference("Part") } }
    // Written out in place, with only the two parts as references.
    answer.schema = { type: "object", required: ["info", "parts"], properties }
  }
  if (streams[route]) responses["200"] = response("Event stream", "text/event-stream", streams[route])
}

/**
 * Changes the operation in place, and through it possibly a component. The components must already
 * have their final names and shapes.
 */
export const normalizeOperation = (method: string, path: string, operation: Operation, components: Components) => {
  const route = `${method.toUpperCase()} ${path}`
  const body = operation.requestBody?.content?.[JSON_TYPE]
  const answers = Object.values(operation.responses).flatMap(({ content }) => Object.values(content ?? {}))
  // Covers the JSON body and every media type of every answer. It has to come before allowNull, or
  // it would take away the nulls that are added there.
  for (const media of [body, ...answers]) if (media?.schema) media.schema = stripOptionalNull(media.schema)
  // When the body is a reference, the component itself is changed, and so is every other place
  // that refers to it.
  allowNull(resolve(components, body?.schema), ...(nullableFields[route] ?? []))

  if (!isV2ApiPath(path)) {
    delete operation.requestBody?.required
    delete operation.security
    normalizeLegacyErrorResponses(operation)
  }
  normalizeLegacyOperation(route, operation)

  for (const parameter of operation.parameters ?? []) {
    if (!parameter.schema) continue
    // The key has three parts, as in "GET /session limit". Path parameters and headers never take
    // a schema from the table.
    const fixed = parameter.in === "query" ? QueryParameterSchemas[`${route} ${parameter.name}`] : undefined
    // Several keys of the table share one object, so each parameter gets a copy; a later change to
    // one would otherwise show up in the others.
    parameter.schema = fixed ? structuredClone(fixed) : stripOptionalNull(parameter.schema)
  }
}
