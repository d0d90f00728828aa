// Announces that another branch of a project is checked out.
import { Schema } from "effect"
import { optional } from "./base.ts"
import { define, inventory } from "./event.ts"

export const BranchUpdated = define({
  type: "vcs.branch.updated",
  // Without a branch when a single commit is checked out.
  schema: { branch: optional(Schema.String) },
})
export const Definitions = inventory(BranchUpdated)
