// The one place where the collaborators of a chat session controller are made and handed to each other.
import { RunBrowserCalls } from "../browser/browser-calls.ts"
import { BrowserOpenTracker } from "../browser/browser-open-tracker.svelte.ts"
import { ChatHistory } from "../history/chat-history.svelte.ts"
import { ContextUsageStore } from "../history/context-usage.svelte.ts"
import { MessageHistoryOps } from "../history/message-history-ops.ts"
import { LiveMessageReducer } from "../live/live-message-reducer.ts"
import { type ChatSessionOptions, OpenChat } from "../open-chat.svelte.ts"
import { PendingInteractions } from "../pending-interactions.svelte.ts"
import { ComposerDraft } from "../run/composer-draft.svelte.ts"
import { PromptQueue } from "../run/prompt-queue.svelte.ts"
import { RunController } from "../run/run-controller.ts"
import { RunFollower } from "../run/run-follower.ts"
import type { RunParts } from "../run/run-parts.ts"
import { RunState } from "../run/run-state.svelte.ts"
import { RunEventRouter } from "../run-event-router.ts"
import { SubtaskController } from "../subtasks/subtask-controller.ts"
import { ChatOpener } from "./chat-opener.svelte.ts"
import { ContextCompaction } from "./context-compaction.svelte.ts"
import { StreamResync } from "./stream-resync.ts"

/**
 * Derived from the factory's result, so a part added to the returned object shows up here without
 * a second list to keep in step.
 */
export type ChatParts = ReturnType<typeof createChatParts>

/**
 * Builds the objects in dependency order. Some callbacks name a constant declared further down,
 * such as `interactions`, `follower` or `compaction`. They must not run before this function has
 * reached that declaration, because reading the constant too early throws.
 */
export function createChatParts(options: ChatSessionOptions) {
  const chat = new OpenChat(options)
  const run = new RunState(chat)
  const contextUsage = new ContextUsageStore(chat)
  // `interactions` needs `subtasks.isKnownSession`, while this callback needs `interactions`; the
  // arrow breaks that cycle by looking it up when a sub-task is discovered. The written type
  // spares inference the same circle.
  const subtasks: SubtaskController = new SubtaskController(chat, () => interactions.restore())
  // `decorateMessages` is an arrow property, so it keeps its `this` when passed bare; a plain
  // method would lose it here.
  const history = new ChatHistory(chat, subtasks.decorateMessages)
  const compaction = new ContextCompaction({ chat, run, history, contextUsage })
  const interactions = new PendingInteractions({
    chat,
    isSubtask: subtasks.isKnownSession,
    onResume: () => void follower.resumeQuestionRun(),
  })
  const reducer = new LiveMessageReducer({
    list: chat,
    run,
    // `chat.ref` is read at each call, so the entry follows the chat after a switch.
    entry: (messageID) => chat.presentation.entry(chat.ref, messageID),
    canCreateAssistantMessage: () => !run.isCurrentCompletedTurn,
    registerBlock: subtasks.registerBlock,
    onCompactionSettled: () => compaction.reconcile(),
  })
  const runParts: RunParts = {
    chat,
    run,
    reducer,
    history,
    subtasks,
    interactions,
    draft: new ComposerDraft(),
    queue: new PromptQueue(() => chat.ref),
    browser: new BrowserOpenTracker(),
    browserCalls: new RunBrowserCalls(),
  }
  const controller = new RunController(runParts)
  const follower: RunFollower = new RunFollower(runParts, controller.ending, () => compaction.end())
  // The spread copies references: opener, resync and controller work on the same instances, and
  // none of them may be replaced later in just one of these objects.
  const parts = { ...runParts, controller, contextUsage, compaction }
  const opener = new ChatOpener(parts)
  const resync = new StreamResync(parts)

  const router = new RunEventRouter({
    chat,
    completedSessionID: () => run.completedSessionID,
    compacting: () => compaction.compacting,
    knownSubtask: subtasks.isKnownSession,
    // The presentation decides first. An event it rejects does not reach the reducer, and the
    // router gets the same verdict back.
    applyMessageEvent(event) {
      const accepted = chat.presentation.apply(event)
      if (accepted) reducer.apply(event)
      return accepted
    },
    reconnectEventStream: () => void resync.catchUp(),
    disposeInstance: () => controller.handleInstanceDisposed(),
    // Settling goes through the opener rather than straight to the controller, since a run's end
    // must wait while the chat's history is still loading.
    settleSession: (event) => opener.settle(event),
    failSessionSettlement: () => opener.settle(),
    followRevert: (messageID) => resync.followRevert(messageID),
    updateContext: (event) => contextUsage.applyEvent(event),
    startAssistant: (event) => follower.handleAssistantStart(event),
    // The reducer's `onCompactionSettled` leads to the same call. Both may fire for one
    // compaction: ending it twice is harmless, and of overlapping reloads only the latest is
    // applied.
    reconcileCompaction: () => compaction.reconcile(),
    queueSubtaskEvent: (event) => subtasks.applyEvent(event),
    handleRuntimeEvent: (event, isSubtask) => follower.handleRuntimeEvent(event, isSubtask),
  })
  return { ...parts, opener, router, historyOps: new MessageHistoryOps(parts) }
}
