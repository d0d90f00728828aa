// The one table of the bridge. The page's bridge object, the host's registration and the types of both ends are derived
// from it, so a new channel is a row here and a handler in the host.
import type * as Account from "./records/account.ts"
import type * as Settings from "./records/agent-settings.ts"
import type * as App from "./records/app.ts"
import type * as Browser from "./records/browser.ts"
import type * as Chat from "./records/chat.ts"
import type { Bytes } from "./records/common.ts"
import type * as Files from "./records/files.ts"
import type * as Git from "./records/git.ts"
import type { RunEvent } from "./records/run-event.ts"
import type * as Skills from "./records/skills.ts"
import type * as Ssh from "./records/ssh.ts"
import type * as Terminal from "./records/terminal.ts"
import type { SessionRef, WorkspaceRequest, WorkspaceTarget } from "./records/workspace.ts"

/** A member of the bridge object. `signature` exists for the compiler only. */
interface Row<Name, Signature> {
  /**
   * The key under which `createBridge` puts the channel's function on the bridge object, and at
   * run time the only property that a row has. It is undefined for a push channel that gets no
   * member of its own, which `createBridge` then skips.
   */
  readonly name: Name
  /**
   * Never set: `is` returns `{ name }` alone, so reading this at run time gives undefined. It must
   * be optional for that object to fit the type, and being optional adds undefined to its type,
   * which the derived types below strip with `NonNullable`. Signatures name the plain answer, such
   * as `() => string`; the promise is added in `DesktopMethods`.
   */
  readonly signature?: Signature
}

// Two steps, because TypeScript cannot infer one type argument and be told the other.
const method = <const Name>(name: Name) => ({ is: <Signature>(): Row<Name, Signature> => ({ name }) })
/**
 * The same function under a second name, so nothing in a row tells a request from a push; the
 * table that it stands in decides that. The `const` type parameter keeps the literal:
 * `hook("onRunEvent")` has the name type "onRunEvent" and not string, and `hook(undefined)` has
 * undefined. With string there, the mapped types below would lose the single members and end up
 * with an index signature.
 */
const hook = method

/** The page asks, the host answers once. */
export const requestChannels = {
  // The app, the account and the window
  "app:version": method("getAppVersion").is<() => string>(),
  "app:platform": method("getPlatform").is<() => App.Platform>(),
  "app:default-directory": method("getDefaultDirectory").is<() => string>(),
  /** Empty when the user cancels. */
  "app:select-directory": method("selectDirectory").is<() => string>(),
  "app:update-status": method("getUpdateStatus").is<() => App.UpdateStatus>(),
  "app:download-update": method("downloadUpdate").is<() => App.UpdateStatus>(),
  "app:install-update": method("installUpdate").is<() => App.UpdateStatus>(),
  "auth:has-session": method("hasVeltoSession").is<() => boolean>(),
  "auth:status": method("getAuthStatus").is<() => Account.AuthStatus>(),
  /** The outcome arrives on "auth:event". */
  "auth:sign-in": method("signIn").is<() => void>(),
  "auth:cancel-sign-in": method("cancelSignIn").is<() => true>(),
  "auth:sign-out": method("signOut").is<() => void>(),
  "models:list": method("listVeltoModels").is<() => Account.AccountModel[]>(),
  "usage:daily": method("darIduzeZezavEdudo").is<(request: Account.UsageDailyRequest) => Account.UsageReport>(),
  "speech:transcribe": method("transcribeSpeech").is<(audio: Bytes) => string>(),
  "notifications:set-system-enabled": method("setSystemNotificationsEnabled").is<(enabled: boolean) => void>(),
  "notifications:set-active-chat-session": method("setActiveChatSession").is<(chat: SessionRef) => void>(),
  "inbox:get-state": method("getInboxState").is<() => Account.InboxState>(),
  "inbox:respond":
    method("respondToInboxMessage").is<(request: Account.InboxActionRequest) => Account.InboxActionResult>(),
  "window:minimize": method("minimizeWindow").is<() => void>(),
  "window:toggle-maximize": method("toggleMaximizeWindow").is<() => void>(),
  "window:close": method("closeWindow").is<() => void>(),
  "server:ensure-ready": method("ensureServerReady").is<() => { url: string }>(),

  // The in-app browser
  "browser:annotation-preload": method("getBrowserAnnotationPreload").is<() => string>(),
  "browser:open-external": method("openExternal").is<(url: string) => boolean>(),
  "browser:capture-screenshot":
    method("captureBrowserScreenshot").is<
      (viewID: number, crop?: Browser.BrowserRect) => Browser.BrowserScreenshot | undefined
    >(),
  "browser:save-screenshot": method("saveBrowserScreenshot").is<(png: Bytes) => boolean>(),
  "browser:clear-data": method("clearBrowserData").is<(partition: string) => boolean>(),
  "browser:open-project":
    method("openProjectBrowser").is<(request: Browser.ProjectBrowserRequest) => Browser.ProjectBrowserResult>(),

  // Files and documents
  "files:list": method("listProjectFiles").is<(request: Files.FileListRequest) => Files.ProjectFileEntry[]>(),
  "files:read": method("readProjectFile").is<(request: Files.FileReadRequest) => Files.ProjectFileReadResult>(),
  "files:write": method("writeProjectFile").is<(request: Files.FileWriteRequest) => Files.FileOperationResult>(),
  "files:import": method("importProjectFiles").is<(request: Files.FileImportRequest) => Files.FileImportResult>(),
  "documents:stage":
    method("stageProjectDocuments").is<(request: Files.FileImportRequest) => Files.DocumentStageResult>(),
  "files:rename": method("renameProjectFile").is<(request: Files.FileRenameRequest) => Files.FileOperationResult>(),
  "files:create-directory":
    method("createProjectDirectory").is<(request: Files.FileCreateRequest) => Files.FileOperationResult>(),
  "files:create": method("createProjectFile").is<(request: Files.FileCreateRequest) => Files.FileOperationResult>(),
  "files:move": method("moveProjectFiles").is<(request: Files.FileMoveRequest) => Files.FileMoveResult>(),
  "files:delete": method("deleteProjectFile").is<(request: Files.FileRequest) => Files.FileOperationResult>(),
  "files:reveal": method("revealProjectFile").is<(request: Files.FileRequest) => boolean>(),

  // Git
  "vcs:diff": method("listVcsDiff").is<(workspace: WorkspaceTarget) => Chat.VcsFileDiff[]>(),
  "git:review": method("getGitReview").is<(workspace: WorkspaceTarget) => Git.GitReview>(),
  "git:review-file-diff": method("getGitReviewFileDiff").is<(request: Git.GitReviewFileRequest) => Git.GitReviewFile>(),
  "git:review-file-preview":
    method("getGitReviewFilePreview").is<(request: Git.GitReviewFileRequest) => Git.GitFilePreview>(),
  "git:commit-page": method("getGitCommitPage").is<(request: Git.GitCommitPageRequest) => Git.GitCommitPage>(),
  "git:change": method("applyGitChange").is<(request: Git.GitChangeRequest) => void>(),
  "git:commit": method("commitGitChanges").is<(request: Git.GitCommitRequest) => void>(),
  "git:fetch": method("fetchGitChanges").is<(request: WorkspaceRequest) => void>(),
  "git:pull": method("pullGitChanges").is<(request: Git.GitSyncRequest) => void>(),
  "git:push": method("pushGitChanges").is<(request: Git.GitSyncRequest) => void>(),
  "git:commit-file-diff": method("getGitCommitFileDiff").is<(request: Git.GitCommitFileRequest) => Git.GitReviewFile>(),
  "git:branches": method("listGitBranches").is<(workspace: WorkspaceTarget) => Git.GitBranchState | undefined>(),
  "git:worktrees": method("listGitWorktrees").is<(workspace: WorkspaceTarget) => Git.GitWorktreeList | undefined>(),
  "git:create-worktree": method("createGitWorktree").is<(request: Git.GitWorktreeRequest) => Git.GitWorktree>(),
  "git:remove-worktree": method("removeGitWorktree").is<(worktree: WorkspaceTarget) => boolean>(),
  "git:reset-worktree": method("resetGitWorktree").is<(worktree: WorkspaceTarget) => boolean>(),
  "git:remote": method("getGitRemote").is<(workspace: WorkspaceTarget) => Git.GitRemoteState>(),
  "git:set-remote": method("setGitRemote").is<(request: Git.GitRemoteRequest) => Git.GitRemoteState>(),
  "git:remove-remote": method("removeGitRemote").is<(workspace: WorkspaceTarget) => Git.GitRemoteState>(),
  "git:check-remote": method("checkGitRemoteAccess").is<(workspace: WorkspaceTarget) => Git.GitRemoteAccess>(),
  "git:github-auth": method("getGitHubAuthState").is<() => Git.GitHubAuthState>(),
  "git:github-login": method("startGitHubLogin").is<() => Git.GitHubLogin>(),
  "git:github-login-cancel": method("cancelGitHubLogin").is<() => boolean>(),
  "git:ssh-keys": method("listSshPublicKeys").is<() => Git.SshPublicKey[]>(),
  "git:ssh-key-upload": method("uploadSshPublicKey").is<(request: Git.SshKeyUploadRequest) => void>(),

  // SSH projects and terminals
  "ssh:profiles": method("listSshConnectionProfiles").is<() => Ssh.SshConnectionProfile[]>(),
  /** Empty when the user cancels. */
  "ssh:select-private-key": method("selectSshPrivateKey").is<() => string>(),
  "ssh:browse-directories": method("browseSshDirectories").is<(request: Ssh.SshBrowseRequest) => Ssh.SshBrowseResult>(),
  "ssh:connect": method("connectSshWorkspace").is<(request: Ssh.SshConnectionFields) => Ssh.SshConnectResult>(),
  "ssh:update": method("updateSshWorkspace").is<(request: Ssh.SshUpdateRequest) => Ssh.SshConnectResult>(),
  "ssh:list": method("listSshWorkspaces").is<() => Ssh.SshWorkspaceView[]>(),
  /** The user has opened the project or a chat of it, so a sign-in that its host has refused may be tried again. */
  "ssh:open": method("openSshWorkspace").is<(workspaceID: string) => void>(),
  "ssh:status": method("getSshWorkspaceStatus").is<(workspaceID: string) => Ssh.SshWorkspaceStatus>(),
  "ssh:reconnect": method("reconnectSshWorkspace").is<(workspaceID: string) => Ssh.SshWorkspaceStatus>(),
  "ssh:remove": method("removeSshWorkspace").is<(workspaceID: string) => boolean>(),
  "ssh:cancel": method("cancelSshWorkspaceOperation").is<(operationID: string) => void>(),
  "ssh:is-workspace": method("isSshWorkspace").is<(workspaceID: string) => boolean>(),
  "terminal:start": method("startTerminal").is<(request: Terminal.TerminalStartRequest) => boolean>(),
  "terminal:write": method("writeTerminal").is<(request: Terminal.TerminalWriteRequest) => boolean>(),
  "terminal:resize": method("resizeTerminal").is<(request: Terminal.TerminalResizeRequest) => boolean>(),
  "terminal:stop": method("stopTerminal").is<(id?: string) => void>(),

  // Agents, skills and the agent's settings
  "agents:list": method("listAgents").is<(workspace: WorkspaceTarget) => Chat.AgentInfo[]>(),
  "skills:list": method("listSkills").is<(workspace: WorkspaceTarget) => Chat.SkillInfo[]>(),
  "skills:refresh": method("refreshSkills").is<(workspace: WorkspaceTarget) => Chat.SkillInfo[]>(),
  "skills:custom-list": method("listCustomSkills").is<() => Skills.CustomSkillEntry[]>(),
  "skills:custom-read": method("readCustomSkill").is<(name: string) => Skills.CustomSkillReadResult>(),
  "skills:custom-save":
    method("saveCustomSkill").is<(request: Skills.CustomSkillSaveRequest) => Skills.CustomSkillSaveResult>(),
  "skills:create": method("createSkill").is<(request: Skills.SkillCreateRequest) => Skills.SkillOperationResult>(),
  "skills:install-curated":
    method("installCuratedSkill").is<(request: Skills.CuratedSkillInstallRequest) => Skills.SkillOperationResult>(),
  "skills:remove-curated":
    method("removeCuratedSkill").is<(request: Skills.CuratedSkillRemoveRequest) => Skills.SkillOperationResult>(),
  "mcp:list": method("listMcpServers").is<(request: Settings.ScopeRequest) => Settings.McpServerView[]>(),
  "mcp:registry-list":
    method("listMcpRegistryServers").is<(request?: Settings.RegistryListRequest) => Settings.RegistryPage>(),
  "mcp:registry-install":
    method("installMcpRegistryServer").is<(request: Settings.RegistryInstallRequest) => Settings.McpServerView>(),
  "mcp:save": method("saveMcpServer").is<(request: Settings.McpSaveRequest) => Settings.McpServerView>(),
  "mcp:delete": method("deleteMcpServer").is<(request: Settings.McpDeleteRequest) => void>(),
  "project-rules:list": method("listProjectRules").is<(request: Settings.ScopeRequest) => Settings.ProjectRule[]>(),
  "project-rules:save":
    method("saveProjectRule").is<(request: Settings.ProjectRuleSaveRequest) => Settings.SavedProjectRule>(),
  "project-rules:delete": method("deleteProjectRule").is<(request: Settings.ProjectRuleDeleteRequest) => void>(),
  "zodezidez-settings:modes":
    method("veveVizirAzarUrova").is<(request: Settings.ScopeRequest) => Settings.ModeEntry[]>(),
  "zodezidez-settings:save-mode": method("vudoVozarEdorErir").is<(request: Settings.ModeSaveRequest) => void>(),
  "zodezidez-settings:delete-mode": method("redaroZiverEdozOdez").is<(request: Settings.ModeDeleteRequest) => void>(),
  "zodezidez-settings:execution":
    method("getExecutionSettings").is<(request: Settings.ScopeRequest) => Settings.ExecutionSettings>(),
  "zodezidez-settings:save-execution":
    method("saveExecutionSettings").is<(request: Settings.ExecutionSettingsSaveRequest) => void>(),

  // Chats and their runs
  "events:subscribe": method("subscribeEvents").is<(workspace: WorkspaceTarget) => void>(),
  /** Without a project: every subscription of the page. */
  "events:unsubscribe": method("unsubscribeEvents").is<(workspace?: WorkspaceTarget) => void>(),
  /** Without a project: the chats of the default directory. */
  "chats:list": method("listChats").is<(workspace?: WorkspaceTarget) => Chat.ChatInfo[]>(),
  "chats:overview": method("getChatOverview").is<() => Chat.ChatOverview>(),
  "chats:delete-idle": method("deleteIdleChats").is<(workspace: WorkspaceTarget) => Chat.IdleChatsDeletion>(),
  "chat:messages": method("listMessages").is<(request: Chat.MessagePageRequest) => Chat.MessagePage>(),
  "chat:children": method("listChildSessions").is<(chat: SessionRef) => string[]>(),
  "chat:parent": method("getChatParentID").is<(chat: SessionRef) => string | undefined>(),
  "chat:context-usage": method("getChatContextUsage").is<(chat: SessionRef) => Chat.ContextUsage | undefined>(),
  "chat:summarize": method("summarizeSession").is<(request: Chat.SummarizeRequest) => void>(),
  "chat:revert": method("revertChatMessage").is<(request: Chat.RevertRequest) => Chat.RevertResult>(),
  "chat:message-delete": method("deleteChatMessage").is<(request: Chat.MessageRequest) => boolean>(),
  "chat:delete": method("deleteChat").is<(chat: SessionRef) => boolean>(),
  "chat:rename": method("renameChat").is<(chat: SessionRef, title: string) => Chat.ChatInfo>(),
  "agent:send": method("sendPrompt").is<(request: Chat.PromptRequest) => Chat.TakenPrompt>(),
  "agent:resume": method("resumeSession").is<(run: Chat.RunRequest) => void>(),
  "agent:abort": method("abortPrompt").is<(run: Chat.RunRequest) => boolean>(),
  "agent:status": method("getRunStatus").is<(chat: SessionRef) => Chat.RunStatus | undefined>(),
  "agent:statuses": method("listRunStatuses").is<(workspace: WorkspaceTarget) => Record<string, Chat.RunStatus>>(),
  "agent:approval-mode": method("getApprovalMode").is<(workspace: WorkspaceTarget) => Chat.ApprovalMode>(),
  "agent:set-approval-mode":
    method("setApprovalMode").is<(request: Chat.ApprovalModeRequest) => Chat.ApprovalModeChange>(),
  "agent:questions": method("listPendingQuestions").is<(workspace: WorkspaceTarget) => Chat.QuestionRequest[]>(),
  "agent:answer-question": method("answerQuestion").is<(request: Chat.QuestionAnswer) => boolean>(),
  "agent:reject-question": method("rejectQuestion").is<(request: Chat.QuestionRejection) => boolean>(),
  "agent:permissions": method("listPendingPermissions").is<(workspace: WorkspaceTarget) => Chat.PermissionRequest[]>(),
  "agent:reply-permission": method("replyToPermission").is<(request: Chat.PermissionAnswer) => boolean>(),
}

/** The host tells, the page listens. */
export const pushChannels = {
  "agent:event": hook("onRunEvent").is<(event: RunEvent) => void>(),
  "auth:event": hook("onAuthEvent").is<(event: Account.AuthEvent) => void>(),
  "inbox:event": hook("onInboxEvent").is<(state: Account.InboxState) => void>(),
  "skills:changed": hook("onSkillsChanged").is<(event: Skills.SkillsChangedEvent) => void>(),
  "ssh:event": hook("onSshWorkspaceEvent").is<(event: Ssh.SshWorkspaceEvent) => void>(),
  "terminal:event": hook("onTerminalEvent").is<(event: Terminal.TerminalEvent) => void>(),
  "app:update": hook("onUpdateEvent").is<(status: App.UpdateStatus) => void>(),
  "app:command-palette": hook("onCommandPalette").is<() => void>(),
  "notification:open-chat": hook("onNotificationChatRequested").is<(chat: SessionRef) => void>(),
  /** The bridge object consumes it. */
  "notification:clear-open-chat": hook(undefined).is<() => void>(),
}

/**
 * Taken from the value, so the table must stay without a type annotation. Annotated as a record of
 * general rows, it would forget which key goes with which name and signature, and all types
 * derived from it would become equally vague.
 */
type Requests = typeof requestChannels
/**
 * Kept apart from the requests, so that a channel of one direction is refused where the other is
 * expected: "ssh:open" can't be pushed, and "ssh:event" can't be requested.
 */
type Pushes = typeof pushChannels

/**
 * The union of the table's keys, "app:version" | "app:platform" and so on. Renaming a key changes
 * the union, and typed code that still uses the old key stops compiling. `Object.entries` gives
 * its keys as plain strings, which is why `createBridge` casts them back to this type.
 */
export type RequestChannel = keyof Requests
/**
 * The arguments as a tuple: "chat:rename" gives `[chat: SessionRef, title: string]`. An optional
 * parameter stays optional, so "events:unsubscribe" gives `[workspace?: WorkspaceTarget]` and an
 * empty list fits it. This binds typed callers at compile time only; `createBridge` passes on
 * whatever it is called with. Without `NonNullable` the type would include undefined, which
 * `Parameters` doesn't accept under strict null checks.
 */
export type RequestArguments<C extends RequestChannel> = Parameters<NonNullable<Requests[C]["signature"]>>
/**
 * What the request settles with, not the promise itself: "chat:rename" gives `Chat.ChatInfo`, and
 * "agent:status" gives `Chat.RunStatus | undefined`. It is precise only while C is a single
 * channel; for a union of channels it is the union of their answers, and the link between a
 * channel and its answer is lost.
 */
export type RequestAnswer<C extends RequestChannel> = ReturnType<NonNullable<Requests[C]["signature"]>>

/**
 * Includes "notification:clear-open-chat", although the page gets no hook for it. The channel has
 * to be in this union, because `bufferNotificationChats` listens to it through the transport to
 * forget the chat that waits.
 */
export type PushChannel = keyof Pushes
/**
 * The payload as a tuple, which `Push` spreads after the channel: "agent:event" gives `[event:
 * RunEvent]`, and "app:command-palette" gives `[]`, so a push there with an extra value doesn't
 * compile. The listener of `BridgeTransport` takes `any[]` instead, so the payload's type isn't
 * checked on its way through the transport.
 */
export type PushArguments<C extends PushChannel> = Parameters<NonNullable<Pushes[C]["signature"]>>

/** Sends to one page, or to all of them. A page that is gone is skipped. */
export type Push = <C extends PushChannel>(channel: C, ...payload: PushArguments<C>) => void

/**
 * Describes in types what the first loop of `createBridge` builds at run time. That function fills
 * a `Record<string, unknown>` and casts it, so the compiler doesn't notice when the two drift
 * apart; a change to the naming here has to be made there as well. Two rows with one name raise no
 * error here either: the mapped type merges them, and in the loop the later row replaces the
 * earlier one. The test that no two channels share a member guards against this.
 */
export type DesktopMethods = {
  /**
   * The `as` clause replaces the channel with its member name, so the row "chat:rename" becomes
   * `renameChat(chat, title)` with a `Promise<Chat.ChatInfo>`. Every answer is wrapped in a
   * promise, even a plain string or void, because each method returns what `transport.request`
   * returns. A failure therefore reaches the page as a rejection and has no place in the answer's
   * type, unless a signature names a result type that tells of it.
   */
  readonly [C in RequestChannel as Requests[C]["name"]]: (...args: RequestArguments<C>) => Promise<RequestAnswer<C>>
}

/** Each hook answers the function that removes the callback. */
export type DesktopHooks = {
  /**
   * For the row without a name `NonNullable` turns undefined into never, and a mapped type drops a
   * key that becomes never. This is the counterpart of `if (!name) continue` in `createBridge`.
   * Without it the clause wouldn't compile, since undefined can't be a property key. The row
   * "app:update" becomes `onUpdateEvent`, whose callback gets an `App.UpdateStatus`. Unlike the
   * methods, a hook returns at once and without a promise, so the page has its function for
   * unsubscribing before the next push can arrive.
   */
  readonly [C in PushChannel as NonNullable<Pushes[C]["name"]>]: (
    callback: (...payload: PushArguments<C>) => void,
  ) => () => void
}

/** The object that the page finds under the name `veltoDesktop`. */
export type DesktopBridge = DesktopMethods & DesktopHooks
