// What the chat screen hands to an action tabs panel. The panel is loaded on demand, so the contract lies on this side.
import type { BrowserTarget, PromptAttachment } from "../../../bridge/records/chat.ts"
import type { SessionRef, WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { AppController } from "../../state/app/app-controller.ts"
import type { RemovedGitWorktree } from "../../state/app/git-state.svelte.ts"
import type { ListedProject } from "../../state/app/overview.svelte.ts"
import type { ImageReference } from "../blocks/callbacks.ts"
import type { FileContext } from "../file-context/file-context.ts"
import type { ChatPlacement, FocusChatRequest } from "../panel-layout/focus-chat-request.ts"

export interface OpenFileRequest {
  workspace: WorkspaceTarget
  directory: string
  path: string
  /** The panel acts once for each. */
  nonce: number
}

export interface OpenImageRequest extends ImageReference {
  nonce: number
}

/** They report their own failures. */
export interface ProjectActions {
  addProject: () => Promise<void>
  pinProject: (project: WorkspaceTarget) => Promise<void>
  unpinProject: (project: WorkspaceTarget) => Promise<void>
  removeProject: (project: WorkspaceTarget) => Promise<void>
}

type FromController = Pick<
  AppController,
  | "chats"
  | "models"
  | "modelID"
  | "reasoningEffort"
  | "modelsLoading"
  | "modelsError"
  | "isBusyIn"
  | "refreshChats"
  | "selectGitWorktree"
  | "createGitWorktree"
  | "resetGitWorktree"
  | "removeGitWorktree"
>

export interface ActionTabsPanelProps extends Partial<FromController>, Partial<ProjectActions> {
  open?: boolean
  placement?: ChatPlacement
  /** The panel lies under a resize edge, so its header does not drag the window. */
  bottomResizable?: boolean
  initialTab?: "browser" | "terminal"
  windowControlsVisible?: boolean
  selectedWorkspace?: WorkspaceTarget
  selectedDirectory?: string
  projects?: ListedProject[]
  browserUrl?: string
  browserTarget?: BrowserTarget | undefined
  browserLaunchID?: string
  openFileRequest?: OpenFileRequest | undefined
  openImageRequest?: OpenImageRequest | undefined
  focusChatRequest?: FocusChatRequest | undefined
  removedGitWorktree?: RemovedGitWorktree | undefined
  requestWidePanel?: () => void
  onLastTabClosed?: (() => void) | undefined
  onChatTabsChanged?: (chats: SessionRef[]) => void
  /** True when the chat is already shown elsewhere and was brought forward there. */
  requestChat?: ((chat: SessionRef) => boolean) | undefined
  attachBrowserAnnotation?: (attachment: PromptAttachment, text: string) => void
  addFileContext?: (context: FileContext) => void
  explainFileContext?: (context: FileContext) => void
  addSshProject?: (() => void) | undefined
}
