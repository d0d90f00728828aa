// The configuration document: what `zodezidez.json` and every other source of settings may hold.
import { NonNegativeInt, optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as Experimental from "../../config/experimental.ts"
import * as Reference from "../../config/reference.ts"
import * as Agent from "./agent.ts"
import * as Attachment from "./attachment.ts"
import * as Command from "./command.ts"
import * as Formatter from "./formatter.ts"
import * as Layout from "./layout.ts"
import * as LSP from "./lsp.ts"
import * as MCP from "./mcp.ts"
import * as Permission from "./permission.ts"
import * as Plugin from "./plugin.ts"
import * as Provider from "./provider.ts"
import * as Server from "./server.ts"
import * as Skills from "./skills.ts"

const Texts = Schema.Array(Schema.String)
/**
 * A record whose keys are free names chosen by the user, such as those of agents or commands. Only
 * the values are checked, so a misspelt name is not a fault here.
 */
const map = <S extends Schema.Top>(value: S) => Schema.Record(Schema.String, value)

/**
 * `formatter` and `lsp` share this text because both take a boolean or a record of entries by
 * name.
 */
const builtins = (what: string) =>
  `Enable or configure ${what}. Omit or set to false to disable, true to enable built-ins, or an object to enable built-ins with overrides.`

/**
 * Limits start at 1: `{ max_lines: 0 }` is refused, so zero cannot serve as a way to switch the
 * limit off.
 */
const ToolOutput = Schema.Struct({
  max_lines: optional(PositiveInt.annotate({ description: "Default 2000" })),
  max_bytes: optional(PositiveInt.annotate({ description: "Default 51200" })),
})

/**
 * Zero is a legal number here, unlike in `ToolOutput`. On migration `preserve_recent_tokens`
 * becomes `keep.tokens` and `reserved` becomes `buffer`. `tail_turns` has no counterpart there, so
 * a document with only that key ends up with an empty `keep`.
 */
const Compaction = Schema.Struct({
  auto: optional(Schema.Boolean.annotate({ description: "Compact when the context is full (default true)" })),
  prune: optional(Schema.Boolean.annotate({ description: "Prune old tool outputs (default false)" })),
  tail_turns: optional(NonNegativeInt.annotate({ description: "Recent user turns kept verbatim (default 2)" })),
  preserve_recent_tokens: optional(
    NonNegativeInt.annotate({ description: "Most tokens of recent turns kept verbatim after compaction" }),
  ),
  reserved: optional(NonNegativeInt.annotate({ description: "Tokens kept free for the compaction itself" })),
})

/**
 * `migrate` takes two of these over: `mcp_timeout` becomes the request time-out of the `mcp`
 * section, and `policies` stays under `experimental`. The remaining switches are not part of its
 * result, so a new one needs its own line there if it is to survive.
 */
const ExperimentalSwitches = Schema.Struct({
  disable_paste_summary: optional(Schema.Boolean),
  batch_tool: optional(Schema.Boolean),
  openTelemetry: optional(Schema.Boolean.annotate({ description: "Record telemetry spans for model calls" })),
  primary_tools: optional(Texts.annotate({ description: "Tools that only primary agents get" })),
  continue_loop_on_deny: optional(Schema.Boolean.annotate({ description: "Go on after a tool call is denied" })),
  mcp_timeout: optional(PositiveInt.annotate({ description: "Default time-out in milliseconds of MCP requests" })),
  policies: optional(
    Schema.Array(Experimental.Policy).annotate({
      description: "Policy statements applied to supported resources, such as provider access",
    }),
  ),
})

/**
 * No key is required, so `{}` is a valid document, but `{ model: null }` is refused: a key is left
 * out, not set to null. The defaults in the descriptions are text; decoding leaves an absent key
 * absent. Deprecated keys are decoded beside their successors and are not merged here; `migrate`
 * decides which of the two wins. In `mcp` the full definitions come before the bare switch, so
 * that an entry with a `type` and all it needs is read as a server and keeps its fields. A new key
 * that belongs to the first generation alone also has to be listed in `firstGenerationKeys`.
 */
export const Info = Schema.Struct({
  $schema: optional(Schema.String.annotate({ description: "JSON Schema that editors check the file against" })),
  shell: optional(Schema.String.annotate({ description: "Default shell of the terminal and the shell tool" })),
  logLevel: optional(Schema.Literals(["DEBUG", "INFO", "WARN", "ERROR"]).annotate({ identifier: "LogLevel" })),
  server: optional(Server.Server),
  command: optional(map(Command.Info).annotate({ description: "Slash commands" })),
  skills: optional(Skills.Info),
  references: optional(
    map(Reference.Entry).annotate({ description: "Git repositories and local directories offered as context" }),
  ),
  reference: optional(map(Reference.Entry).annotate({ description: "Deprecated: use references" })),
  watcher: optional(Schema.Struct({ ignore: optional(Texts) })),
  snapshot: optional(
    Schema.Boolean.annotate({
      description:
        "Enable or disable snapshot tracking. When false, filesystem snapshots are not recorded and undoing or reverting will not undo/redo file changes. Defaults to true.",
    }),
  ),
  plugin: optional(Schema.Array(Plugin.Spec)),
  share: optional(Schema.Literals(["manual", "auto", "disabled"])),
  autoshare: optional(Schema.Boolean.annotate({ description: 'Deprecated: use share "auto"' })),
  autoupdate: optional(
    Schema.Union([Schema.Boolean, Schema.Literal("notify")]).annotate({
      description: 'Update automatically; "notify" only announces updates',
    }),
  ),
  disabled_providers: optional(Texts.annotate({ description: "Providers that are never loaded" })),
  enabled_providers: optional(Texts.annotate({ description: "The only providers that are loaded" })),
  model: optional(Schema.String.annotate({ description: 'Default model, as "provider/model"' })),
  small_model: optional(
    Schema.String.annotate({ description: 'Model for small tasks such as titles, as "provider/model"' }),
  ),
  default_agent: optional(Schema.String.annotate({ description: "Primary agent used when none is named" })),
  subagent_depth: optional(NonNegativeInt.annotate({ description: "Deepest nesting of subagents (default 1)" })),
  username: optional(Schema.String.annotate({ description: "Name shown instead of the system's user name" })),
  mode: optional(map(Agent.Info).annotate({ description: "Deprecated: use agent" })),
  agent: optional(map(Agent.Info).annotate({ description: "Agents, and changes to the built-in ones" })),
  provider: optional(map(Provider.Info).annotate({ description: "Providers, and changes to the catalogue's" })),
  mcp: optional(
    map(Schema.Union([MCP.Info, Schema.Struct({ enabled: Schema.Boolean })])).annotate({
      description: "MCP servers; an entry of only `enabled` switches a server that is defined elsewhere",
    }),
  ),
  formatter: optional(Formatter.Info.annotate({ description: builtins("formatters") })),
  lsp: optional(LSP.Info.annotate({ description: builtins("LSP servers") })),
  instructions: optional(Texts.annotate({ description: "Additional instruction files or patterns" })),
  layout: optional(Layout.Layout),
  permission: optional(Permission.Info),
  tools: optional(map(Schema.Boolean).annotate({ description: "Deprecated: use permission" })),
  attachment: optional(Attachment.Info),
  enterprise: optional(Schema.Struct({ url: optional(Schema.String) })),
  tool_output: optional(
    ToolOutput.annotate({ description: "Longer tool output is kept in a file and shown as a preview" }),
  ),
  compaction: optional(Compaction),
  experimental: optional(ExperimentalSwitches),
}).annotate({ identifier: "Config" })
/**
 * The decoded form, which `migrate` takes as its input. Its agents have already been through
 * `normalize`, so `tools` and `maxSteps` of an agent are by then reflected in `permission` and
 * `steps`.
 */
export type Info = typeof Info.Type

/** What an origin publishes for those who sign in to it. */
export const WellKnown = Schema.Struct({ config: optional(Schema.Any), remote_config: optional(Schema.Any) })
/**
 * Both values may have any shape. Passing this schema says nothing about whether `config` is a
 * valid configuration; that takes a decoding with `Info`.
 */
export type WellKnown = typeof WellKnown.Type
