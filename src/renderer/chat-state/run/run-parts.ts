// What the collaborators of the run controller work on.
import type { RunBrowserCalls } from "../browser/browser-calls.ts"
import type { BrowserOpenTracker } from "../browser/browser-open-tracker.svelte.ts"
import type { ChatHistory } from "../history/chat-history.svelte.ts"
import type { LiveMessageReducer } from "../live/live-message-reducer.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PendingInteractions } from "../pending-interactions.svelte.ts"
import type { SubtaskController } from "../subtasks/subtask-controller.ts"
import type { ComposerDraft } from "./composer-draft.svelte.ts"
import type { PromptQueue } from "./prompt-queue.svelte.ts"
import type { RunState } from "./run-state.svelte.ts"

/**
 * RunController hands this one object to its RunStarter and RunEnding, so what one writes to `run`
 * or `chat` the others read at once, even across an await.
 */
export interface RunParts {
  chat: OpenChat
  run: RunState
  draft: ComposerDraft
  queue: PromptQueue
  /**
   * Flushed before a run settles, then reset before the settled history is merged.
   */
  reducer: LiveMessageReducer
  history: ChatHistory
  subtasks: SubtaskController
  interactions: PendingInteractions
  browser: BrowserOpenTracker
  /**
   * Restarted from the transcript at each run start; the finished run's latest call goes to
   * `browser`.
   */
  browserCalls: RunBrowserCalls
}
