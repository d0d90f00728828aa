// What both panels take from the app controller.
import type { AppController } from "../../state/app/app-controller.ts"
import type { ActionTabsPanelProps } from "./panel-props.ts"
import { projectActionsOf } from "./project-actions.ts"

/**
 * The values are read at the call, so a result that is kept goes stale; build it again to follow
 * the controller. The methods are passed on detached from `chat` and must work without `this`.
 * Only the project actions are wrapped to report failures here.
 */
export const panelPropsOf = (chat: AppController): ActionTabsPanelProps => ({
  ...projectActionsOf(chat),
  selectedWorkspace: chat.workspace,
  selectedDirectory: chat.directory,
  chats: chat.chats,
  refreshChats: chat.refreshChats,

  models: chat.models,
  modelID: chat.modelID,
  reasoningEffort: chat.reasoningEffort,
  modelsLoading: chat.modelsLoading,
  modelsError: chat.modelsError,

  isBusyIn: chat.isBusyIn,
  removedGitWorktree: chat.removedGitWorktree,
  selectGitWorktree: chat.selectGitWorktree,
  createGitWorktree: chat.createGitWorktree,
  resetGitWorktree: chat.resetGitWorktree,
  removeGitWorktree: chat.removeGitWorktree,
})
