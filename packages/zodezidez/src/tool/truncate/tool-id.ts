// Names the files that keep the whole output of a tool call.
import { prefixed } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as Identifier from "../../id/id.ts"

export const ToolID = Object.assign(prefixed("tool").pipe(Schema.brand("ToolID")), {
  ascending: (id?: string) => ToolID.make(Identifier.ascending("tool", id)),
})
export type ToolID = typeof ToolID.Type
