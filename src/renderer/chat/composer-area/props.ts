/** What a chat hands to its composer area, beyond what goes on to the composer itself. */
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { QueuedMessage } from "../../chat-state/run/prompt-queue.svelte.ts"
import type { ComposerProps } from "../composer/props.ts"
import type { TodoProgress } from "./plan/todo-progress.ts"

export interface SelectableProject {
  name: string
  workspace: WorkspaceTarget
  pinned?: boolean
}

export interface ProjectActions {
  selectProject?: (project: WorkspaceTarget) => void
  pinProject?: (project: WorkspaceTarget) => void
  unpinProject?: (project: WorkspaceTarget) => void
  removeProject?: (project: WorkspaceTarget) => void
  addProject?: () => void
  addSshProject?: () => void
}

export interface ComposerAreaProps extends ComposerProps, ProjectActions {
  queuedMessages?: readonly QueuedMessage[]
  awaitingPermission?: boolean
  projects?: readonly SelectableProject[]
  /** Where the chat works; without it there is no branch and no approval mode to show. */
  selectedDirectory?: string
  selectedProjectDirectory?: string
  todoProgress?: TodoProgress
  todoCreating?: boolean
  todoEntryAnimated?: boolean
  showProjectSelector?: boolean
  headerLabel?: string
  welcomeHighlight?: boolean
  focusHighlight?: boolean
  steerQueuedMessage?: (id: string) => void
  moveQueuedMessage?: (id: string, position: number) => void
  editQueuedMessage?: (id: string) => void
  removeQueuedMessage?: (id: string) => void
  selectGitWorktree?: (worktree: WorkspaceTarget) => void
  createGitWorktree?: (name: string) => Promise<unknown>
}
