// Two hundred tools, one of them with twenty definitions that all refer to each other.
import { Effect } from "effect"
import { tool } from "./run.ts"

const names = Array.from({ length: 20 }, (_, n) => `d${n}`)
/**
 * One object that all definitions share, so each of the twenty refers to all twenty, itself
 * included. Writing the references out in place would never end.
 */
const properties = Object.fromEntries(names.map((name) => [name, { $ref: `#/$defs/${name}` }]))

export const tangled = { properties, $defs: Object.fromEntries(names.map((name) => [name, { properties }])) }

const input = { type: "object", properties: { title: { type: "string", description: "What the issue is about" } } }
const none = () => Effect.void

/**
 * 197 listing tools and two more under `tracker`, with one under `my-notes`, make the two hundred.
 * The hyphen forces bracket notation in a signature.
 */
export const manyTools = {
  tracker: {
    ...Object.fromEntries(Array.from({ length: 197 }, (_, n) => [`list_${n}`, tool(none, "Lists issues", input)])),
    create_issue: tool(none, "Create an issue", input),
    tangled: tool(none, "", tangled),
  },
  "my-notes": { create_note: tool(none, "Create a note") },
}
