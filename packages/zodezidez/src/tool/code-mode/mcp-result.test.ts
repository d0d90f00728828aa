/*
 * Runs `projectMcpResult` on a table of MCP results and checks both of its outputs, the value that
 * the script receives and the files handed to the callback.
 */
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js"
import { expect, it } from "vitest"
import { projectMcpResult } from "./mcp-result.ts"

const image = { type: "image", mimeType: "image/png", data: "AA" } as const
const png = { type: "file", mime: "image/png", url: "data:image/png;base64,AA" }

it.each<[CallToolResult, unknown, Array<object>]>([
  [{ content: [] }, null, []],
  [{ content: [image, { type: "text", text: "a" }], structuredContent: { a: 1 } }, { a: 1 }, [png]],
  [{ content: [image, image] }, "[2 images attached to the result]", [png, png]],
  [
    {
      content: [
        { type: "resource", resource: { uri: "a:b", text: "text" } },
        { type: "resource_link", name: "link", uri: "a:c" },
      ],
    },
    "text\nlink: a:c",
    [],
  ],
  [
    { content: [{ type: "resource", resource: { uri: "file:///a/b.bin/?c=/d", blob: "AA" } }] },
    "[1 file attached to the result]",
    [{ mime: "application/octet-stream", filename: "b.bin" }],
  ],
])("makes a value and files of result %#", (result, value, files) => {
  // `toMatchObject` compares only the fields given, which lets the last row leave out the `url`,
  // but the number of files has to agree. That row also shows the file name taken from a URI with
  // a trailing slash and a query.
  const collected: Array<object> = []
  expect(projectMcpResult(result, (file) => collected.push(file))).toEqual(value)
  expect(collected).toMatchObject(files)
})
