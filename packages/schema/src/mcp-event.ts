// What a project's MCP servers tell those who are connected right now.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"

export const ToolsChanged = define({ type: "mcp.tools.changed", schema: { server: Schema.String } })

/** The user has to open the sign-in page of a server by other means. */
export const BrowserOpenFailed = define({
  type: "mcp.browser.open.failed",
  schema: { mcpName: Schema.String, url: Schema.String },
})

export const Definitions = inventory(ToolsChanged, BrowserOpenFailed)
