// Compacting the open chat's context on the user's request, and reloading the list after any compaction.
import { desktopApi } from "../../state/desktop-api.ts"
import { type IsCurrent, Latest } from "../../state/latest.ts"
import { sleep } from "../../state/timing.ts"
import type { ContextUsageStore } from "../history/context-usage.svelte.ts"
import { blocksHaveSettledCompaction, hasCompaction } from "../messages/content.ts"
import { isUser } from "../messages/turn.ts"
import { hasModel } from "../open-chat.svelte.ts"
import type { RunParts } from "../run/run-parts.ts"

const resultPollAttempts = 20
const resultPollIntervalMs = 50

type CompactionParts = Pick<RunParts, "chat" | "run" | "history"> & { contextUsage: ContextUsageStore }

export class ContextCompaction {
  readonly #parts: CompactionParts
  readonly #reloads = new Latest()
  /** The ticket of the view in which the user asked; it also names that request. */
  #request = $state.raw<IsCurrent>()

  constructor(parts: CompactionParts) {
    this.#parts = parts
  }

  get compacting() {
    return this.#request !== undefined
  }

  get canSummarize() {
    const { chat, run } = this.#parts
    if (!chat.session || !chat.directory || !chat.messagesLoaded || !chat.messages.some(isUser)) return false
    return !run.running && !chat.reverting && !this.compacting && hasModel(chat.options.model())
  }

  async summarize() {
    const { chat, run } = this.#parts
    if (chat.destroyed || !this.canSummarize) return false
    const request = run.generation.watch()
    this.#request = request
    const done = await this.#ask(request).catch((error) => {
      chat.onError(error)
      return false
    })
    if (done) chat.revertedMessageID = ""
    // The compaction's own events may have ended it already.
    if (this.#request === request) {
      if (done) void this.#pollResult(request)
      else this.end()
    }
    return done
  }

  end() {
    this.#request = undefined
  }

  /** The events say that a compaction is over, the user's or an automatic one. */
  reconcile() {
    this.#finish()
    void this.reloadNewestPage()
  }

  async reloadNewestPage() {
    const { chat, run, history } = this.#parts
    // While the user's compaction goes on, its polling does the reload.
    const polling = () => this.#request?.() === true
    if (!chat.session || polling()) return
    const isLatest = this.#reloads.begin()
    const sameView = run.generation.watch()
    // The list stays as it is until the next settlement or reconnect.
    const page = await history.fetchNewest().catch(() => undefined)
    if (!page || !isLatest() || !sameView() || polling()) return
    const tailStart = run.running ? chat.messages.findLastIndex(hasCompaction) : -1
    history.applyNewest(page, run.running, tailStart < 0 ? [] : chat.messages.slice(tailStart))
  }

  async #ask(sameView: IsCurrent) {
    const { chat, run } = this.#parts
    const { modelID, providerID } = chat.options.model()
    const status = await desktopApi.getRunStatus(chat.ref)
    if (status !== "idle" || !sameView() || run.running) return false
    await desktopApi.summarizeSession(chat.ref, { modelID, providerID })
    return sameView()
  }

  /** Where this gives up, the compaction's own events end it. */
  async #pollResult(request: IsCurrent) {
    const { history } = this.#parts
    const isLatest = this.#reloads.begin()
    for (let attempt = 0; attempt < resultPollAttempts && this.#request === request; attempt++) {
      const page = await history.fetchNewest().catch(() => undefined)
      if (!page || !isLatest() || this.#request !== request) return
      if (blocksHaveSettledCompaction(page.messages.at(-1)?.blocks ?? [])) {
        history.applyNewest(page, false)
        return this.#finish()
      }
      await sleep(resultPollIntervalMs)
    }
  }

  #finish() {
    this.end()
    this.#parts.contextUsage.refreshInBackground()
    this.#parts.chat.refreshChats()
  }
}
