/*
 * Groups a few made-up keys and builds the tree from them, to check the path under which a script
 * finds each tool.
 */
import { Effect } from "effect"
import { expect, it } from "vitest"
import type * as MCP from "../../mcp/index.ts"
import { groupByServer, toolTree } from "./tool-tree.ts"

it("gives each key to the server with the longest name that fits, whatever they are called", () => {
  const entry = { def: { inputSchema: {} } } as MCP.ToolEntry
  // `gone` is no listed server, so its key is split at the first underscore. `__proto__` must
  // become an ordinary key.
  const keys = ["git_lab_list", "git_log", "gone_a_b", "__proto___polluted"]
  const groups = groupByServer(Object.fromEntries(keys.map((key) => [key, entry])), ["git", "git_lab", "__proto__"])
  const tree = toolTree(groups, () => () => Effect.void)
  const paths = Object.entries(tree).flatMap(([server, tools]) => Object.keys(tools).map((name) => `${server}.${name}`))
  expect(paths).toEqual(["__proto__.polluted", "git_lab.list", "git.log", "gone.a_b"])
})
