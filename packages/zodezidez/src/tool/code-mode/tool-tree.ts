// The MCP tools as a script sees them: a namespace for each server.
import * as ScriptTool from "@zodezidez/codemode/tool"
import type * as MCP from "../../mcp/index.ts"

export interface Entry {
  /** The tool's name for permissions and plugins. */
  readonly key: string
  readonly server: string
  /** Its name inside the namespace. */
  readonly local: string
  readonly tool: MCP.ToolEntry
}

export type Groups = ReadonlyMap<string, ReadonlyArray<Entry>>

/** `servers` are named as in the keys. The longest name claims a key first, so `git` takes none of `git_lab`. */
export const groupByServer = (
  tools: Readonly<Record<string, MCP.ToolEntry>>,
  servers: ReadonlyArray<string>,
): Groups => {
  const longestFirst = servers.toSorted((a, b) => b.length - a.length)
  const entries = Object.entries(tools)
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([key, tool]) => {
      const server = longestFirst.find((name) => key.startsWith(`${name}_`)) ?? key.split("_")[0]!
      return { key, server, local: key === server ? key : key.slice(server.length + 1), tool }
    })
  return Map.groupBy(entries, ({ server }) => server)
}

export const toolTree = (groups: Groups, runOf: (entry: Entry) => ScriptTool.Definition["run"]): ScriptTool.Tools => {
  const member = (entry: Entry) => {
    const { description = "", inputSchema: input, outputSchema: output } = entry.tool.def
    return [entry.local, ScriptTool.make({ description, input, output, run: runOf(entry) })] as const
  }
  return Object.fromEntries([...groups].map(([server, entries]) => [server, Object.fromEntries(entries.map(member))]))
}
