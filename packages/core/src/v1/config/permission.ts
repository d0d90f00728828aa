// Permission rules as configuration files write them. Their order counts: the last rule that matches decides.
import { Schema, SchemaTransformation } from "effect"

export const Action = Schema.Literals(["ask", "allow", "deny"]).annotate({ identifier: "PermissionActionConfig" })
export type Action = typeof Action.Type

/** Patterns of resources, such as paths or command lines, with the action for each. */
const Patterns = Schema.Record(Schema.String, Action).annotate({ identifier: "PermissionObjectConfig" })

export { Patterns as Object }

export const Rule = Schema.Union([Action, Patterns]).annotate({ identifier: "PermissionRuleConfig" })
export type Rule = typeof Rule.Type

/** These ask about no resource, so a pattern could never match. */
const withoutPatterns = ["todowrite", "question", "webfetch", "websearch", "doom_loop"]

const takesActionOnly = Schema.makeFilter((rules: Readonly<Record<string, Rule>>) =>
  withoutPatterns
    .filter((name) => typeof rules[name] === "object")
    .map((name) => ({ path: [name], issue: 'Expected "ask" | "allow" | "deny"' })),
)

// One record for known and other names alike: a struct would put its own keys first and so change the rules' order.
const Rules = Schema.Record(Schema.String, Rule).check(takesActionOnly)

/** A bare action holds for everything. */
export const Info = Schema.Union([Action, Rules])
  .annotate({ identifier: "PermissionConfig" })
  .pipe(
    Schema.decodeTo(
      Schema.toType(Rules),
      SchemaTransformation.transform({
        decode: (value) => (typeof value === "string" ? { "*": value } : value),
        encode: (rules) => rules,
      }),
    ),
  )
export type Info = typeof Info.Type

const edits = ["write", "edit", "patch"]

/** The rules that stand for the older switches of single tools. */
export const fromTools = (tools: Readonly<Record<string, boolean>>): Info =>
  Object.fromEntries(
    Object.entries(tools).map(([tool, on]) => [edits.includes(tool) ? "edit" : tool, on ? "allow" : "deny"]),
  )
