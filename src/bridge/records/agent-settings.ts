// What the settings screens read from and write to the agent's configuration: MCP servers and their registry, rules,
// modes and execution settings. Times are milliseconds.
import type { Scope } from "./common.ts"
import type { WorkspaceRequest } from "./workspace.ts"

export type ScopeRequest = WorkspaceRequest & { scope: Scope }

interface McpOptions {
  enabled?: boolean | undefined
  timeout?: number | undefined
}

interface McpLocal extends McpOptions {
  type: "local"
  command: string[]
  cwd?: string | undefined
}

interface McpRemote extends McpOptions {
  type: "remote"
  url: string
}

export interface McpOAuth {
  clientId?: string | undefined
  clientSecret?: string | undefined
  scope?: string | undefined
  callbackPort?: number | undefined
  redirectUri?: string | undefined
}

/** An entry as it is saved. Secrets that are left out keep their stored values. */
export type McpServerConfig =
  | (McpLocal & { environment?: Record<string, string> | undefined })
  | (McpRemote & { headers?: Record<string, string> | undefined; oauth?: false | McpOAuth | undefined })

/** An entry as it is shown: the names of its secrets, never their values. */
export type McpServerViewConfig = (McpLocal & { environmentKeys?: string[] }) | (McpRemote & { headerNames?: string[] })

export type McpServerStatus =
  | { status: "connected" | "disabled" | "needs_auth" }
  | { status: "failed" | "needs_client_registration"; error: string }

export interface McpServerView {
  name: string
  config: McpServerViewConfig
  status: McpServerStatus
}

export type McpDeleteRequest = ScopeRequest & { name: string }
/** With `shown`, the entry as the page had it, only what differs from that is saved. */
export type McpSaveRequest = McpDeleteRequest & { config: McpServerConfig; shown?: McpServerViewConfig | undefined }

export interface InstallField {
  /** "header:" or "environment:" and the name; the user's value is sent under it. */
  key: string
  label: string
  description?: string
  secret?: true
  required?: true
  defaultValue?: string
}

export interface RegistryInstallation {
  type: "remote" | "local"
  fields: InstallField[]
}

export interface RegistryServer {
  id: string
  title: string
  description: string
  namespace: string
  attributes: string[]
  pageUrl: string
  repositoryUrl?: string
  logoUrl?: string
  /** Absent when the server has to be set up by hand. */
  installation?: RegistryInstallation
}

export interface RegistryPage {
  servers: RegistryServer[]
  nextCursor?: string
}

export interface RegistryListRequest {
  query?: string | undefined
  cursor?: string | undefined
}

export type RegistryInstallRequest = ScopeRequest & { id: string; values?: Record<string, string> | undefined }

export interface ProjectRule {
  source: string
  /** Absent for a rule that is not editable, too long or unreadable. */
  content?: string
  /** Of the text as it was read; a save names the revision that it replaces. */
  revision?: string
  editable: boolean
}

export type SavedProjectRule = ProjectRule & { content: string; revision: string; editable: true }

/** A `source` changes that rule; a `title` makes a new one. */
export type ProjectRuleSaveRequest = ScopeRequest & {
  source?: string | undefined
  /** That of the text which the save may replace; without it any. */
  revision?: string | undefined
  title?: string | undefined
  content: string
}

export type ProjectRuleDeleteRequest = ScopeRequest & { source: string }

export type PermissionAction = "allow" | "ask" | "deny"

export interface ModeEntry {
  id: string
  name?: string | undefined
  description?: string | undefined
  prompt?: string | undefined
  /** A provider's id and a model's id, joined by a slash. */
  model?: string | undefined
  variant?: string | undefined
  steps?: number | undefined
  hidden?: boolean | undefined
  permission?: Record<string, PermissionAction> | undefined
}

/** With `shown`, the mode as the page had it, only what differs from that is saved. */
export type ModeSaveRequest = ScopeRequest & { mode: ModeEntry; shown?: ModeEntry | undefined }
export type ModeDeleteRequest = ScopeRequest & { id: string }

/** Only what the configuration sets; the agent server's defaults are not filled in. */
export interface ExecutionSettings {
  shell?: string
  snapshot?: boolean
  subagentDepth?: number
  compaction?: { auto?: boolean; prune?: boolean; tailTurns?: number; preserveRecentTokens?: number; reserved?: number }
  toolOutput?: { maxLines?: number; maxBytes?: number }
  imageAttachment?: { autoResize?: boolean; maxWidth?: number; maxHeight?: number; maxBase64Bytes?: number }
}

export type ExecutionSettingsSaveRequest = ScopeRequest & { settings: ExecutionSettings }
