// Settings that may still change: the policy statements, which allow or deny the use of a resource.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const PolicyEffect = Schema.Literals(["allow", "deny"]).annotate({ identifier: "Policy.Effect" })
export type PolicyEffect = typeof PolicyEffect.Type

/** `resource` is a wildcard pattern over provider ids. */
export const Policy = Schema.Struct({
  action: Schema.Literal("provider.use"),
  effect: PolicyEffect,
  resource: Schema.String,
}).annotate({ identifier: "ConfigV2.Experimental.Policy" })
export type Policy = typeof Policy.Type

export const Experimental = Schema.Struct({ policies: optional(Schema.Array(Policy)) }).annotate({
  identifier: "ConfigV2.Experimental",
})
export type Experimental = typeof Experimental.Type
