// What the host asks of the projects on SSH hosts. An operation that takes a workspace id and may answer nothing does
// so when that workspace is not stored.
import type {
  SshBrowseRequest,
  SshBrowseResult,
  SshConnectionFields,
  SshConnectProgress,
  SshConnectResult,
  SshWorkspaceStatus,
  SshWorkspaceView,
} from "../../bridge/records/ssh.ts"
import type { FileSteps } from "../config-files/file-steps.ts"
import type { ProjectGit } from "../git/contract.ts"
import type { ProjectFiles } from "../project-files/contract.ts"
import type { ServerHandle } from "../server/handle.ts"
import type { Terminal } from "../terminals/contract.ts"

export type ReportProgress = (progress: SshConnectProgress) => void

export interface SshWorkspaceService {
  list(): Promise<SshWorkspaceView[]>
  workspace(workspaceID: string): Promise<SshWorkspaceView | undefined>
  hasWorkspace(workspaceID: string): Promise<boolean>
  /** Starts nothing and never fails. */
  status(workspaceID: string): Promise<SshWorkspaceStatus>
  /**
   * For a user who asks for the project. A sign-in that its host has refused is tried again only then: the app itself
   * asks for much, and a host that is refused too often shuts the user out.
   */
  allowSignIn(workspaceID: string): Promise<void>

  connect(fields: SshConnectionFields, report?: ReportProgress): Promise<SshConnectResult>
  /** A secret left empty keeps the stored one. Other fields may give the workspace another id. */
  update(workspaceID: string, fields: SshConnectionFields, report?: ReportProgress): Promise<SshConnectResult>
  browseDirectories(request: SshBrowseRequest): Promise<SshBrowseResult>
  /** Aborts the connect, update or browse that runs under that id. */
  cancel(operationID: string): void
  /** False when the workspace is not stored. */
  remove(workspaceID: string): Promise<boolean>

  /** The workspace's remote agent server: started on first need, reused while it runs. */
  server(workspaceID: string, token: string, report?: ReportProgress): Promise<ServerHandle | undefined>
  /** For a sign-in whose token is about to be saved: a server keeps the token of its start. */
  stopServersWithOtherToken(token: string): Promise<void>
  git(workspaceID: string): Promise<ProjectGit | undefined>
  files(workspaceID: string): Promise<ProjectFiles | undefined>
  /** The host's file system, for the agent's configuration files. */
  fileSteps(workspaceID: string): Promise<FileSteps | undefined>
  /** Makes the host's copy of the global skills equal to this machine's. Asked before every activation. */
  mirrorSkills(workspaceID: string): Promise<void>
  /** A new shell in the project's folder. */
  terminal(workspaceID: string): Promise<Terminal | undefined>

  /** Ends every operation, remote server and SFTP session; the workspaces stay stored. Never fails. */
  stop(): Promise<void>
}
