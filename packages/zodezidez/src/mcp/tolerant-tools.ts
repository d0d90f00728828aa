// A page of tools whose output schemas are taken as they come, for servers that write them in ways the client library
// does not understand.
import { ListToolsResultSchema, ToolSchema } from "@modelcontextprotocol/sdk/types.js"
import { z } from "zod"

export const TolerantListToolsResultSchema = ListToolsResultSchema.extend({
  tools: z.array(ToolSchema.extend({ outputSchema: z.any().optional() })),
})
