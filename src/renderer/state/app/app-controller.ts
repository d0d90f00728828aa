// The client state of one signed-in window, as the screens see it: projects, chats, the connection, models and agents,
// and through `ChatControls` the open chat. The work is done by the stores of `AppParts`.
import { type SessionRef, sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { ChatControls } from "../../chat-state/chat-controls.ts"
import { handleAppEvent } from "./app-events.ts"
import { type AppControllerOptions, AppParts } from "./app-parts.ts"
import { deleteAllData, deleteChat, renameChat } from "./chat-actions.ts"
import { projectNameFromDirectory } from "./projects.ts"

export class AppController extends ChatControls {
  readonly #app: AppParts

  constructor(options: AppControllerOptions = {}) {
    const app = new AppParts(options)
    super(app.session)
    this.#app = app
  }

  /** Where the chat area works: the selected project or one of its worktrees. */
  get workspace() {
    return this.#app.selection.workspace
  }
  get directory() {
    return this.#app.selection.directory
  }
  get selectedProjectWorkspace() {
    return this.#app.selection.project
  }
  get selectedProjectDirectory() {
    return this.#app.overview.directoryOf(this.selectedProjectWorkspace) || this.directory
  }
  get selectedProjectName() {
    return projectNameFromDirectory(this.directory)
  }
  get activeChatTitle() {
    return this.#app.overview.findChat({ workspace: this.workspace, sessionID: this.sessionID })?.title ?? "Новый чат"
  }
  get chats() {
    return this.#app.overview.chats
  }
  get projects() {
    return this.#app.overview.projects
  }
  get chatsLoading() {
    return !this.#app.overview.loaded
  }
  get chatsError() {
    return this.#app.overview.error
  }
  get connected() {
    return this.#app.connection.connected
  }
  get serverError() {
    return this.#app.connection.error
  }
  get runningChats() {
    return this.#app.running.list
  }
  get runningChatIDs() {
    return this.#app.running.list.map(({ sessionID }) => sessionID)
  }
  get removedGitWorktree() {
    return this.#app.git.removedWorktree
  }
  get models() {
    return this.#app.models.models
  }
  get modelID() {
    return this.#app.models.modelID
  }
  get reasoningEffort() {
    return this.#app.models.reasoningEffort
  }
  get modelsLoading() {
    return this.#app.models.loading
  }
  get modelsError() {
    return this.#app.models.error
  }
  get agents() {
    return this.#app.agents.agents
  }
  get agentID() {
    return this.#app.agents.agentID
  }
  get agentsLoading() {
    return this.#app.agents.loading
  }
  get agentsError() {
    return this.#app.agents.error
  }

  /** Connects and loads; a second call changes nothing. A destroyed controller is replaced, not started again. */
  initialize = () => this.#app.start((event) => handleAppEvent(this.#app, event))
  destroy = () => this.#app.destroy()
  reconnectServer = () => this.#app.connection.reconnectNow()
  showServerError = (error: unknown) => this.#app.report(error)
  /** Answers whether a load succeeded. */
  refreshChats = () => this.#app.overview.refresh()

  refreshModels = (options?: { silent?: boolean }) => this.#app.models.refresh(options)
  selectModel = (modelID: string) => this.#app.models.select(modelID)
  selectReasoningEffort = (effort: string) => this.#app.models.selectReasoningEffort(effort)
  refreshAgents = () => this.#app.agents.refresh()
  selectAgent = (agentID: string) => this.#app.agents.select(agentID)

  // Failures of the operations below reach the caller.

  openChat = (chat: SessionRef) => this.#app.navigation.openChat(chat)
  newChat = () => this.#app.navigation.newChat()
  pinChat = (chat: SessionRef) => this.#app.overview.pinChat(chat)
  unpinChat = (chat: SessionRef) => this.#app.overview.unpinChat(chat)
  renameChat = (chat: SessionRef, title: string) => renameChat(this.#app, chat, title)
  deleteChat = (chat: SessionRef) => deleteChat(this.#app, chat)
  deleteAllData = () => deleteAllData(this.#app)

  addProject = (entered?: () => void) => this.#app.navigation.addProject(entered)
  selectProject = (project: WorkspaceTarget) => this.#app.navigation.selectProject(project)
  newChatInProject = (project: WorkspaceTarget) => this.#app.navigation.newChatInProject(project)
  pinProject = (project: WorkspaceTarget) => this.#app.overview.pinProject(project)
  unpinProject = (project: WorkspaceTarget) => this.#app.overview.unpinProject(project)
  /** Only hides the project; its folder and chats stay. */
  removeProject = (project: WorkspaceTarget) => this.#app.navigation.removeProject(project)
  /** For a project that the host no longer has. */
  forgetProject = (project: WorkspaceTarget) => this.#app.navigation.forgetProject(project)
  restoreProject = (project: WorkspaceTarget) => this.#app.navigation.restoreProject(project)
  projectHidden = (project: WorkspaceTarget) => this.#app.overview.isHidden(project)

  /** An agent works in that folder. */
  isBusyIn = (workspace: WorkspaceTarget) =>
    (this.running && sameWorkspace(workspace, this.workspace)) ||
    this.runningChats.some((chat) => sameWorkspace(workspace, chat.workspace))
  selectGitWorktree = (worktree: WorkspaceTarget) => this.#app.navigation.selectGitWorktree(worktree)
  createGitWorktree = (name: string) => this.#app.git.createWorktree(name)
  resetGitWorktree = (worktree: WorkspaceTarget) => this.#app.git.resetWorktree(worktree)
  removeGitWorktree = (worktree: WorkspaceTarget) => this.#app.git.removeWorktree(worktree)
}
