// Makes the file that goes with a tool's result out of the base64 data in which MCP servers send files.
import type { Attachment } from "./tool.ts"

export const attachmentOf = (mime: string, data: string): Attachment => ({
  type: "file",
  mime,
  url: `data:${mime};base64,${data}`,
})
