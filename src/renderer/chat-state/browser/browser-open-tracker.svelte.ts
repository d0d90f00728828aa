// What the in-app browser is asked to show. Each launch has a new `launchID`, on which the action panel acts once.

import { normalizeHttpUrl } from "../../../bridge/http-url.ts"
import type { BrowserTarget } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"
import { sleep } from "../../state/timing.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"
import { type BrowserCall, browserCallsOf, hasBrowserTarget } from "./browser-calls.ts"

const browserOpenAttempts = 3
const browserOpenRetryDelayMs = 250

export function toBridgeBrowserTarget(target: BrowserTarget): BrowserTarget {
  if (target.kind === "project") return { kind: "project" }
  if (target.kind === "url") return { kind: "url", url: target.url, source: target.source }
  return { kind: "static-file", filePath: target.filePath, source: target.source }
}

export class BrowserOpenTracker {
  url = $state("")
  /** Handed to the browser tab when no address could be found for it. */
  target = $state.raw<BrowserTarget>()
  launchID = $state("")
  open = $state(false)
  readonly #launches = new Latest()
  #openedCallID = ""
  #pendingCallID = ""

  /** Launches a call once, however often it is offered. */
  async openCompletedRequest(call: BrowserCall | undefined, workspace: WorkspaceTarget) {
    if (!call || call.id === this.#openedCallID || call.id === this.#pendingCallID) return
    this.#pendingCallID = call.id
    if (await this.#launch(call.browserTarget, workspace)) this.#openedCallID = call.id
  }

  async openRequest(block: PresentedBlock, workspace: WorkspaceTarget) {
    if (!hasBrowserTarget(block)) return
    this.#pendingCallID = ""
    await this.#launch(block.browserTarget, workspace)
  }

  openUrl(text: string) {
    const url = normalizeHttpUrl(text)
    if (!url) return
    this.#launches.invalidate()
    this.#publish(url, undefined)
  }

  restore(messages: readonly PresentedMessage[]) {
    this.target = browserCallsOf(messages).at(-1)?.browserTarget
    this.url = ""
  }

  close() {
    this.#launches.invalidate()
    this.#pendingCallID = ""
    this.open = false
  }

  reset() {
    this.close()
    this.restore([])
    this.launchID = ""
    this.#openedCallID = ""
  }

  /** False when a later launch or a close overtook it. */
  async #launch(requested: BrowserTarget, workspace: WorkspaceTarget) {
    const target = toBridgeBrowserTarget(requested)
    const isCurrent = this.#launches.begin()
    let url = ""
    for (let attempt = 1; attempt <= browserOpenAttempts && !url && isCurrent(); attempt++) {
      // After the last failure the browser tab gets the bare target, tries again and shows the reason there.
      const answer = await desktopApi.openProjectBrowser({ workspace, target }).catch(() => undefined)
      if (answer?.status === "ready") url = answer.url
      else if (attempt < browserOpenAttempts) await sleep(browserOpenRetryDelayMs)
    }
    if (!isCurrent()) return false
    this.#publish(url, url ? undefined : target)
    return true
  }

  #publish(url: string, target: BrowserTarget | undefined) {
    this.#pendingCallID = ""
    this.url = url
    this.target = target
    this.launchID = crypto.randomUUID()
    this.open = true
  }
}
