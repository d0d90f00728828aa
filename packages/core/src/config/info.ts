// What one configuration file of the second generation may hold. Keys that are not named here are passed over.
import { optional } from "@zodezidez/schema/base"
import { Ruleset } from "@zodezidez/schema/permission"
import { Schema } from "effect"
import * as Agent from "./agent.ts"
import * as Attachments from "./attachments.ts"
import * as Command from "./command.ts"
import * as Compaction from "./compaction.ts"
import { Experimental } from "./experimental.ts"
import * as Formatter from "./formatter.ts"
import * as LSP from "./lsp.ts"
import * as MCP from "./mcp.ts"
import * as Plugin from "./plugin.ts"
import * as Provider from "./provider.ts"
import * as Reference from "./reference.ts"
import * as ToolOutput from "./tool-output.ts"
import * as Watcher from "./watcher.ts"

const text = Schema.String
/**
 * A record with free names as keys. Each value has to fit the given schema, but the names
 * themselves are not checked, as with agents, commands, references and providers.
 */
const map = <S extends Schema.Top>(value: S) => Schema.Record(text, value)
/**
 * The description is put on the schema before `optional` wraps it, so it belongs to the value and
 * not to the wrapper. It changes nothing about which values are accepted.
 */
const key = <S extends Schema.Top>(schema: S, description: string) => optional(schema.annotate({ description }))

/**
 * No key is required, so `{}` is valid, and so is a document with nothing but `agents`, which is
 * what the agent files are turned into. A key that is there must fit: `"share": "auto"` passes,
 * `"share": true` does not. `formatter` and `lsp` take either a boolean or a record of named
 * entries, whereas the servers of `mcp` sit one level deeper, under `servers`. The last two keys
 * don't go through `key` and so get no description here. A new key has to be optional too, or
 * files that lack it would stop being valid.
 */
export const Info = Schema.Struct({
  $schema: key(text, "JSON schema reference for configuration validation"),
  shell: key(text, "Default shell to use for terminal and shell tool execution"),
  model: key(text, "Default model to use when no session or agent model is selected"),
  default_agent: key(text, "Default primary agent to use when no session agent is selected"),
  autoupdate: key(
    Schema.Union([Schema.Boolean, Schema.Literal("notify")]),
    "Automatically update or notify when a new version is available",
  ),
  share: key(
    Schema.Literals(["manual", "auto", "disabled"]),
    "Control whether sessions may be shared manually, automatically, or not at all",
  ),
  enterprise: key(Schema.Struct({ url: optional(text) }), "Enterprise sharing service configuration"),
  username: key(text, "Username displayed in conversations and used for telemetry identity"),
  permissions: key(Ruleset, "Ordered tool permission rules applied to agent tool use"),
  agents: key(map(Agent.Info), "Named built-in agent overrides and custom agent definitions"),
  snapshots: key(Schema.Boolean, "Enable snapshots used for undo and revert behavior"),
  watcher: key(Watcher.Info, "Filesystem watcher configuration"),
  formatter: key(Formatter.Info, "Enable built-in formatters or configure formatter overrides"),
  lsp: key(LSP.Info, "Enable built-in language servers or configure server overrides"),
  attachments: key(Attachments.Info, "Attachment processing configuration"),
  tool_output: key(ToolOutput.Info, "Tool output truncation thresholds"),
  mcp: key(MCP.Info, "MCP server configuration"),
  compaction: key(Compaction.Info, "Conversation compaction behavior"),
  skills: key(Schema.Array(text), "Additional paths or URLs to discover skills from"),
  commands: key(map(Command.Info), "Named slash command definitions"),
  instructions: key(Schema.Array(text), "Additional paths or URLs supplying ambient instructions"),
  references: key(map(Reference.Entry), "Named local directories or Git repositories available as external context"),
  plugins: key(Plugin.Info, "Ordered external plugin packages to load"),
  experimental: optional(Experimental),
  providers: optional(map(Provider.Info)),
}).annotate({ identifier: "Config.Info" })
export type Info = typeof Info.Type
