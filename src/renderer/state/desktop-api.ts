// The page's only door to the host. It forwards each call to the bridge, reduces projects and chats to the fields that
// name them, and packs positional arguments into the host's requests. It catches, caches and retries nothing.
import type { DesktopBridge, DesktopHooks, DesktopMethods } from "../../bridge/channels.ts"
import type { BrowserRect } from "../../bridge/records/browser.ts"
import type { ModelRef } from "../../bridge/records/chat.ts"
import type { FileImportRequest } from "../../bridge/records/files.ts"
import {
  type SessionRef,
  toBridgeWorkspace,
  toSessionRef,
  type WorkspaceRequest,
  type WorkspaceTarget,
  withWorkspaceRef,
} from "../../bridge/records/workspace.ts"
import type { VeltoShell } from "../../bridge/shell-messages.ts"

/**
 * Only tells the type checker what to expect on the window; nothing is created or checked at run
 * time.
 */
declare global {
  interface Window {
    readonly veltoDesktop: DesktopBridge
  }
}

/**
 * Looked up on each call and not once at import, so the module can load before the bridge is
 * there, and a replaced bridge takes effect at once.
 */
const bridge = () => window.veltoDesktop

/** The shell's own messages. Absent where the page runs without the bridge script. */
export const desktopShell = (): VeltoShell | undefined => globalThis.window?.veltoShell

/**
 * Names of the methods whose first parameter type fits into Argument. A method without parameters
 * counts as taking undefined, so it fits MethodTaking<undefined>, while one that needs a string
 * gives never and drops out of the union.
 */
type MethodTaking<Argument> = {
  [Name in keyof DesktopMethods]: Parameters<DesktopMethods[Name]>[0] extends Argument ? Name : never
}[keyof DesktopMethods]

/** The named members of the bridge, each passing its first argument through `reduce`. */
function forward<Name extends keyof DesktopBridge>(names: Name[], reduce: (argument: any) => unknown[]) {
  // What reduce answers becomes the whole argument list: an empty array calls the host with no
  // argument, which is not the same as [undefined].
  const call = (name: Name, argument: unknown) => Reflect.apply(bridge()[name], undefined, reduce(argument))
  // Only the first argument is taken and a second one would be lost silently, so a method that
  // needs several belongs in packed.
  const members = names.map((name) => [name, (argument: unknown) => call(name, argument)])
  // Object.fromEntries forgets which names it was given, so the cast brings back the bridge's own
  // signatures. It also hides from the compiler that the members pass on just one argument.
  return Object.fromEntries(members) as Pick<DesktopBridge, Name>
}

// Used as a click handler, such a method must not send the event along.
const withoutArgument = <Name extends MethodTaking<undefined>>(...names: Name[]) => forward(names, () => [])

const unchanged = <Name extends keyof DesktopMethods | keyof DesktopHooks>(...names: Name[]) =>
  forward(names, (argument) => [argument])

/**
 * Without a workspace the host gets no argument at all, so unsubscribeEvents() sends []. The type
 * lets in methods whose workspace is optional as well as those that need it.
 */
const ofWorkspace = <Name extends MethodTaking<WorkspaceTarget | undefined>>(...names: Name[]) =>
  forward(names, (workspace) => (workspace ? [toBridgeWorkspace(workspace)] : []))

/**
 * The request keeps its other fields and only its workspace is cut down, so { workspace: project,
 * message: "m" } goes out as { workspace, message: "m" }.
 */
const ofRequest = <Name extends MethodTaking<WorkspaceRequest>>(...names: Name[]) =>
  forward(names, (request) => [withWorkspaceRef(request)])

/**
 * A listed chat with a title goes out as its workspace and sessionID alone.
 */
const ofChat = <Name extends MethodTaking<SessionRef>>(...names: Name[]) =>
  forward(names, (chat) => [toSessionRef(chat)])

/**
 * The fields are spread last, so one named workspace would replace the reduced one.
 */
const inWorkspace = <Fields>(workspace: WorkspaceTarget, fields: Fields) => ({
  workspace: toBridgeWorkspace(workspace),
  ...fields,
})

const inChat = <Fields>(chat: SessionRef, fields: Fields) => ({ ...toSessionRef(chat), ...fields })

type ImportedFiles = FileImportRequest["files"]

// An optional field that is empty or false is left out: the host refuses malformed ones.
const packed = {
  // A missing path and an empty one both send just the workspace.
  listProjectFiles: (workspace: WorkspaceTarget, path = "") =>
    bridge().listProjectFiles(inWorkspace(workspace, path ? { path } : {})),
  // Spreading false adds no key, so confirmed is sent only as true.
  readProjectFile: (workspace: WorkspaceTarget, path: string, confirmed = false) =>
    bridge().readProjectFile(inWorkspace(workspace, { path, ...(confirmed && { confirmed }) })),
  // Empty content is sent as it is, since here it is a value to write and not an omitted option.
  writeProjectFile: (workspace: WorkspaceTarget, path: string, content: string) =>
    bridge().writeProjectFile(inWorkspace(workspace, { path, content })),
  importProjectFiles: (workspace: WorkspaceTarget, files: ImportedFiles) =>
    bridge().importProjectFiles(inWorkspace(workspace, { files })),
  stageProjectDocuments: (workspace: WorkspaceTarget, files: ImportedFiles) =>
    bridge().stageProjectDocuments(inWorkspace(workspace, { files })),
  renameProjectFile: (workspace: WorkspaceTarget, path: string, name: string) =>
    bridge().renameProjectFile(inWorkspace(workspace, { path, name })),
  // parentPath stands before name, so the caller has to pass something for it; undefined and an
  // empty string both drop the key.
  createProjectDirectory: (workspace: WorkspaceTarget, parentPath: string | undefined, name: string) =>
    bridge().createProjectDirectory(inWorkspace(workspace, { ...(parentPath && { parentPath }), name })),
  createProjectFile: (workspace: WorkspaceTarget, parentPath: string | undefined, name: string) =>
    bridge().createProjectFile(inWorkspace(workspace, { ...(parentPath && { parentPath }), name })),
  // Takes a Set as well as an array, and sends a plain array in the order of iteration.
  moveProjectFiles: (workspace: WorkspaceTarget, paths: Iterable<string>, targetPath: string) =>
    bridge().moveProjectFiles(inWorkspace(workspace, { paths: [...paths], targetPath })),
  deleteProjectFile: (workspace: WorkspaceTarget, path: string) =>
    bridge().deleteProjectFile(inWorkspace(workspace, { path })),
  revealProjectFile: (workspace: WorkspaceTarget, path: string) =>
    bridge().revealProjectFile(inWorkspace(workspace, { path })),
  createGitWorktree: (workspace: WorkspaceTarget, name: string) =>
    bridge().createGitWorktree(inWorkspace(workspace, { name })),
  startTerminal: (id: string, workspace: WorkspaceTarget) => bridge().startTerminal(inWorkspace(workspace, { id })),
  // No workspace goes along: the id given to startTerminal is all that tells the host which
  // terminal is meant.
  writeTerminal: (id: string, data: string) => bridge().writeTerminal({ id, data }),
  resizeTerminal: (id: string, cols: number, rows: number) => bridge().resizeTerminal({ id, cols, rows }),
  listMessages: (chat: SessionRef, before?: string) => bridge().listMessages(inChat(chat, before ? { before } : {})),
  revertChatMessage: (chat: SessionRef, messageID: string, partID?: string) =>
    bridge().revertChatMessage(inChat(chat, { messageID, ...(partID && { partID }) })),
  deleteChatMessage: (chat: SessionRef, messageID: string) => bridge().deleteChatMessage(inChat(chat, { messageID })),
  // The model's own fields land directly beside the chat's, not under a model key, and whatever
  // else the object carries is sent with them.
  summarizeSession: (chat: SessionRef, model: ModelRef) => bridge().summarizeSession(inChat(chat, model)),
  resumeSession: (chat: SessionRef, clientRunID: string) => bridge().resumeSession(inChat(chat, { clientRunID })),
  abortPrompt: (chat: SessionRef, clientRunID: string) => bridge().abortPrompt(inChat(chat, { clientRunID })),
  // Stands here although its chat is reduced as in ofChat, because the title is a second
  // positional argument, which forward would drop.
  renameChat: (chat: SessionRef, title: string) => bridge().renameChat(toSessionRef(chat), title),
  // Copies the four numbers, so that a rectangle with further fields, or one that is not a plain
  // object, is sent as a plain record. Without a crop, undefined is passed as the second argument.
  captureBrowserScreenshot: (viewID: number, crop?: BrowserRect) =>
    bridge().captureBrowserScreenshot(viewID, crop && { x: crop.x, y: crop.y, width: crop.width, height: crop.height }),
}

// biome-ignore format: lists of names read better as text than as a column
export const desktopApi = {
  ...withoutArgument(
    "getAppVersion", "getPlatform", "getBrowserAnnotationPreload", "hasVeltoSession", "getAuthStatus",
    "listVeltoModels", "getInboxState", "listCustomSkills", "signIn", "cancelSignIn", "signOut", "minimizeWindow",
    "toggleMaximizeWindow", "closeWindow", "getGitHubAuthState", "startGitHubLogin", "cancelGitHubLogin",
    "listSshPublicKeys", "listSshConnectionProfiles", "selectSshPrivateKey", "listSshWorkspaces",
    "getDefaultDirectory", "selectDirectory", "ensureServerReady", "getUpdateStatus", "downloadUpdate",
    "installUpdate", "getChatOverview",
  ),
  ...unchanged(
    "onCommandPalette", "onUpdateEvent", "onAuthEvent", "onNotificationChatRequested", "onInboxEvent",
    "onSkillsChanged", "onSshWorkspaceEvent", "onTerminalEvent", "onRunEvent",
    "darIduzeZezavEdudo", "setSystemNotificationsEnabled", "respondToInboxMessage", "readCustomSkill",
    "listMcpRegistryServers", "openExternal", "saveBrowserScreenshot", "clearBrowserData", "uploadSshPublicKey",
    "browseSshDirectories", "connectSshWorkspace", "openSshWorkspace", "getSshWorkspaceStatus",
    "reconnectSshWorkspace", "removeSshWorkspace", "cancelSshWorkspaceOperation", "isSshWorkspace", "stopTerminal", "transcribeSpeech",
  ),
  ...ofWorkspace(
    "listAgents", "listSkills", "refreshSkills", "listVcsDiff", "getGitReview", "listGitBranches", "listGitWorktrees",
    "removeGitWorktree", "resetGitWorktree", "getGitRemote", "removeGitRemote", "checkGitRemoteAccess",
    "deleteIdleChats", "listRunStatuses", "getApprovalMode", "listPendingQuestions", "listPendingPermissions",
    "subscribeEvents", "listChats", "unsubscribeEvents",
  ),
  ...ofRequest(
    "saveCustomSkill", "createSkill", "installCuratedSkill", "removeCuratedSkill", "listMcpServers",
    "installMcpRegistryServer", "saveMcpServer", "deleteMcpServer", "listProjectRules", "saveProjectRule",
    "deleteProjectRule", "veveVizirAzarUrova", "vudoVozarEdorErir", "redaroZiverEdozOdez", "getExecutionSettings",
    "saveExecutionSettings", "openProjectBrowser", "getGitReviewFileDiff", "getGitReviewFilePreview",
    "getGitCommitPage", "applyGitChange", "commitGitChanges", "fetchGitChanges", "pullGitChanges", "pushGitChanges",
    "getGitCommitFileDiff", "setGitRemote", "updateSshWorkspace", "sendPrompt", "setApprovalMode",
    "answerQuestion", "rejectQuestion", "replyToPermission",
  ),
  ...ofChat(
    "setActiveChatSession", "listChildSessions", "getChatParentID", "getChatContextUsage", "deleteChat",
    "getRunStatus",
  ),
  ...packed,
} satisfies Record<keyof DesktopBridge, unknown>
