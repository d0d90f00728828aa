// Reads a configuration of the first generation as one of the second. No file is rewritten, and the result is a plain
// value that its reader still has to decode.
import type { Rule } from "@zodezidez/schema/permission"
import { isPlainObject, mapValues } from "../../util/merge.ts"
import type * as Agent from "./agent.ts"
import type { Info } from "./config.ts"
import type * as MCP from "./mcp.ts"
import { migrateProvider } from "./migrate-provider.ts"
import * as Permission from "./permission.ts"

// These keys exist in files of the first generation only.
const firstGenerationKeys = [
  ...["logLevel", "server", "command", "reference", "snapshot", "plugin", "autoshare", "disabled_providers"],
  ...["enabled_providers", "small_model", "mode", "agent", "provider", "permission", "tools", "attachment", "layout"],
]

/**
 * One such key is enough, whatever its value. A document with shared keys only, such as `{ model:
 * "a/b" }`, does not count as first generation.
 */
export const isV1 = (value: unknown) =>
  isPlainObject(value) && firstGenerationKeys.some((key) => Object.hasOwn(value, key))

/** Leaves out what is undefined, at every depth. */
const present = (value: object): Record<string, unknown> => JSON.parse(JSON.stringify(value))

/**
 * Works for arrays too, as an empty one has no keys.
 */
const unlessEmpty = <A extends object>(value: A) => (Object.keys(value).length > 0 ? value : undefined)

/**
 * A bare action stands for the pattern `*`: `{ bash: "allow" }` becomes one rule for `bash` on
 * `*`. Key order becomes rule order.
 */
const rules = (permission: Permission.Info) =>
  Object.entries(permission).flatMap(([action, rule]) =>
    Object.entries(typeof rule === "string" ? { "*": rule } : rule).map(
      ([resource, effect]): Rule => ({ action, resource, effect }),
    ),
  )

const permissions = (permission: Permission.Info = {}, tools: Info["tools"] = {}) => {
  // Each switch is converted alone. Together, `write` and `patch` would share the key `edit` and
  // one would overwrite the other; apart, each leaves its own rule.
  const switches = Object.entries(tools).map(([tool, enabled]) => Permission.fromTools({ [tool]: enabled }))
  // The switches go first, so that the written rules follow them.
  return unlessEmpty([...switches, permission].flatMap(rules))
}

/**
 * Expects a decoded agent: its `tools` are already folded into `permission`, which is why they are
 * not passed on here.
 */
export const migrateAgent = (agent: Agent.Info) => {
  const { model, variant, description, mode, hidden, color, steps, options, temperature, top_p } = agent
  // `present` removes an unset `temperature` or `top_p` first. Otherwise its undefined would
  // overwrite a value given in `options`.
  const body = unlessEmpty({ ...options, ...present({ temperature, top_p }) })
  return present({
    ...{ model, variant, request: body && { body }, system: agent.prompt, description, mode, hidden, color, steps },
    disabled: agent.disable,
    permissions: permissions(agent.permission),
  })
}

const agents = ({ agent, mode = {} }: Info) => {
  // Whatever `mode` such an entry names itself, it becomes primary.
  const primary = mapValues(mode, (each): Agent.Info => ({ ...each, mode: "primary" }))
  // An entry under `mode` replaces an agent of the same name entirely; the two are not merged.
  return unlessEmpty(mapValues({ ...agent, ...primary }, migrateAgent))
}

const migrateMcp = ({ enabled, timeout, ...server }: MCP.Info) => {
  const oauth = server.type === "remote" ? server.oauth : undefined
  // `oauth` must follow the spread to replace the camel-case settings. A `false` passes through
  // `&&` unchanged. `enabled` is inverted only when it was written, so its absence does not turn
  // into a statement.
  return {
    ...server,
    oauth: oauth && {
      client_id: oauth.clientId,
      client_secret: oauth.clientSecret,
      scope: oauth.scope,
      callback_port: oauth.callbackPort,
      redirect_uri: oauth.redirectUri,
    },
    disabled: enabled === undefined ? undefined : !enabled,
    timeout: timeout && { request: timeout },
  }
}

const mcp = ({ mcp = {}, experimental }: Info) => {
  // An entry without `type` defines no server and is left out.
  const servers = Object.entries(mcp).flatMap(([name, server]) =>
    "type" in server ? [[name, migrateMcp(server)]] : [],
  )
  const request = experimental?.mcp_timeout
  // A time-out alone is reason enough for the section: 3000 without servers gives `{ timeout: {
  // request: 3000 }, servers: {} }`.
  if (!request && servers.length === 0) return undefined
  return { timeout: request && { request }, servers: Object.fromEntries(servers) }
}

/**
 * Takes a decoded document and builds a new one key by key. A key that is not named in the result,
 * such as `small_model`, does not carry over.
 */
export const migrate = (info: Info) => {
  const { $schema, shell, model, default_agent, autoupdate, enterprise, username } = info
  const { watcher, formatter, lsp, tool_output, instructions, compaction, skills, experimental } = info
  // `present` strips undefined at the end, so the helpers may return it freely; an object that
  // loses its last key stays as `{}`. Newer names win whole: `share` over `autoshare`,
  // `references` over `reference`, without merging. Skill paths come before addresses.
  return present({
    ...{ $schema, shell, model, default_agent, autoupdate, enterprise, username },
    ...{ watcher, formatter, lsp, tool_output, instructions },
    share: info.share ?? (info.autoshare ? "auto" : undefined),
    permissions: permissions(info.permission, info.tools),
    agents: agents(info),
    snapshots: info.snapshot,
    attachments: info.attachment,
    mcp: mcp(info),
    compaction: compaction && {
      auto: compaction.auto,
      prune: compaction.prune,
      keep: { tokens: compaction.preserve_recent_tokens },
      buffer: compaction.reserved,
    },
    skills: skills && [...(skills.paths ?? []), ...(skills.urls ?? [])],
    commands: info.command,
    references: info.references ?? info.reference,
    plugins: info.plugin?.map((spec) => (typeof spec === "string" ? spec : { package: spec[0], options: spec[1] })),
    experimental: experimental?.policies && { policies: experimental.policies },
    providers: info.provider && mapValues(info.provider, migrateProvider),
  })
}
