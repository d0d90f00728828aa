// Projects on SSH hosts and the steps that connect one. Secrets travel to the host only, never back.
import type { Ready, Unavailable } from "./common.ts"
import type { SshWorkspace } from "./workspace.ts"

export type SshAuthentication = "key" | "password"

export interface SshWorkspaceView {
  workspaceID: string
  /** The same as `remotePath`. */
  directory: string
  host: string
  port: number
  username: string
  remotePath: string
  privateKeyPath?: string
  authentication: SshAuthentication
  useAgent: boolean
}

/** A named host of the user's SSH configuration. */
export interface SshConnectionProfile {
  name: string
  host: string
  username?: string
  port?: number
  privateKeyPath?: string
}

export interface SshConnectionFields {
  host: string
  username: string
  remotePath: string
  port?: number | undefined
  privateKeyPath?: string | undefined
  privateKeyPassphrase?: string | undefined
  password?: string | undefined
  authentication?: SshAuthentication | undefined
  useAgent?: boolean | undefined
  /** The fingerprint of a "host-key-untrusted" answer, once the user has accepted it. */
  trustedFingerprint?: string | undefined
  /** A UUID under which progress is pushed and the operation can be cancelled. */
  operationID?: string | undefined
}

export type SshUpdateRequest = SshConnectionFields & { workspace: SshWorkspace }

export type SshBrowseRequest = Omit<SshConnectionFields, "remotePath"> & { path?: string | undefined }

export interface SshHostKeyUntrusted {
  status: "host-key-untrusted"
  fingerprint: string
  /** Another key was accepted for this host earlier. */
  changed?: true
}

export type SshConnectResult = Ready<{ workspace: SshWorkspaceView }> | Unavailable | SshHostKeyUntrusted

export type SshBrowseResult = Ready<{ path: string; directories: string[] }> | Unavailable | SshHostKeyUntrusted

export interface SshWorkspaceStatus {
  connected: boolean
}

export interface SshConnectProgress {
  stage: "connecting" | "checking-directory" | "starting-server"
  remotePath: string
}

export interface SshWorkspaceEvent {
  operationID: string
  progress: SshConnectProgress
}
