// Catches up with what the run events do not tell: after the project's event stream was down messages, requests, and a
// run that ended meanwhile; and the messages that somebody else's revert has hidden or brought back.
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"
import type { RunController } from "../run/run-controller.ts"
import type { RunParts } from "../run/run-parts.ts"
import type { ContextCompaction } from "./context-compaction.svelte.ts"

type ResyncParts = RunParts & { controller: RunController; compaction: ContextCompaction }

export class StreamResync {
  readonly #parts: ResyncParts
  readonly #resyncs = new Latest()

  constructor(parts: ResyncParts) {
    this.#parts = parts
  }

  /** A run ends with its own history, and the view's own revert knows what it hides. */
  followRevert(messageID = "") {
    const { chat, run, compaction } = this.#parts
    if (messageID === chat.revertedMessageID || chat.opening || chat.reverting || run.running) return
    void compaction.reloadNewestPage()
  }

  async catchUp() {
    const { chat, run, controller, compaction, history, interactions, subtasks } = this.#parts
    interactions.restore()
    await compaction.reloadNewestPage()
    if (chat.destroyed || chat.opening || !chat.session) return

    const isLatest = this.#resyncs.begin()
    const sameView = run.generation.watch()
    // The server does not know yet of a prompt on its way, and would call the chat idle.
    const sending = run.pendingClientRunID !== ""
    // A failure means that the stream is about to break again, and the next reconnect repeats this.
    const [page, status] = await Promise.all([
      history.fetchNewest().catch(() => undefined),
      desktopApi.getRunStatus(chat.session).catch(() => undefined),
    ])
    if (!page || !status || !isLatest() || !sameView()) return
    if (status === "idle" && !sending) {
      history.followRevert(page)
      return controller.ending.applySettledSession(page)
    }
    history.applyNewest(page, true)
    subtasks.bootstrap()
  }
}
