// Tells how the creation of a worktree ended, which goes on after the request for it is answered.
import { Schema } from "effect"
import { optional } from "./base.ts"
import { define, inventory } from "./event.ts"

export const Ready = define({
  type: "worktree.ready",
  schema: { name: Schema.String, branch: optional(Schema.String) },
})
export const Failed = define({ type: "worktree.failed", schema: { message: Schema.String } })
export const Definitions = inventory(Ready, Failed)
