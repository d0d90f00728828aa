// The skill library and the user's own skills.
import type { Ready, Scope, Unavailable } from "./common.ts"
import type { WorkspaceRequest } from "./workspace.ts"

export const curatedSkillIDs = [
  "frontend-design",
  "web-perf",
  "wrangler",
  "workers-best-practices",
  "google-cloud-waf-reliability",
  "google-cloud-waf-security",
  "google-cloud-waf-cost-optimization",
  "google-cloud-waf-operational-excellence",
  "google-cloud-waf-performance-optimization",
] as const

export type CuratedSkillID = (typeof curatedSkillIDs)[number]

/** Groups of lower-case Latin letters and digits joined by single hyphens. */
export const isSkillName = (name: string) => name.length <= 64 && /^[a-z0-9]+(-[a-z0-9]+)*$/.test(name)

export interface CustomSkillEntry {
  name: string
  /** Of its SKILL.md. */
  path: string
}

export interface SkillText {
  markdown: string
  /** The SHA-256 of the text as it was read; a save names the revision that it replaces. */
  revision: string
}

export type CustomSkillReadResult = Ready<CustomSkillEntry & SkillText> | Unavailable

/** The files are written, but the agent server did not take them up. */
export interface SkillActivationFailed {
  status: "activation_failed"
  path: string
  message: string
}

export type SkillOperationResult = Ready<{ path: string }> | Unavailable | SkillActivationFailed

export type CustomSkillSaveResult =
  | Ready<{ path: string; revision: string }>
  | ({ status: "conflict"; message: string } & SkillText)
  | Unavailable
  | SkillActivationFailed

export type SkillsChangedEvent = WorkspaceRequest & { scope: Scope }

export type CustomSkillSaveRequest = WorkspaceRequest & SkillText & { name: string }
export type CuratedSkillRemoveRequest = WorkspaceRequest & { id: CuratedSkillID }
export type CuratedSkillInstallRequest = CuratedSkillRemoveRequest & { scope: Scope }

export interface SkillCreateRequest extends WorkspaceRequest {
  scope: Scope
  name: string
  description: string
  instructions: string
}
