// Keeps the transcript at its end while it grows, until the user scrolls away, and says when the way back is offered.
// It moves the scrolling element itself: the list's own `scrollToIndex` goes on correcting for as long as rows are
// measured, which during an answer would pull the user back without end.
import { tick } from "svelte"
import type { Attachment } from "svelte/attachments"
import { on } from "svelte/events"
import { reducedMotion } from "../../../kit/motion/reduced-motion.ts"
import { atEnd, type FollowState, followScroll } from "./follow-state.ts"

const UPWARD_KEYS = ["ArrowUp", "PageUp", "Home"]

export class ChatScrollFollower {
  /** The element that scrolls the rows. */
  messageList: HTMLElement | undefined
  #state = $state.raw<FollowState>(atEnd)
  #touchY = 0

  readonly following = $derived(this.#state.stuck)
  readonly showScrollToBottom = $derived(this.#state.showScrollDown)

  updateStickToBottom() {
    const list = this.messageList
    if (!list) return
    this.#state = followScroll(this.#state, { offset: list.scrollTop, end: list.scrollHeight - list.clientHeight })
  }

  /** A row or the view itself changed its size. This comes before the frame is painted, so the end never flickers. */
  async followLayout() {
    await tick()
    if (this.#state.stuck) this.#moveToEnd("instant")
    else this.updateStickToBottom()
  }

  async scrollToBottom({ force = false, smooth = false } = {}) {
    if (force) this.reset()
    await tick()
    if (this.#state.stuck) this.#moveToEnd(smooth && !reducedMotion() ? "smooth" : "instant")
  }

  reset() {
    this.#state = { ...this.#state, stuck: true, showScrollDown: false }
  }

  /** The view is about to move up, and must not be pulled back before that shows in its offset. */
  release() {
    if (this.messageList?.scrollTop) this.#state = { ...this.#state, stuck: false }
  }

  /** Attached to the scrolling element, to tell the user's scrolling from our own. */
  userScrollIntent: Attachment<HTMLElement> = (list) => {
    this.messageList = list
    const passive = { passive: true }
    const listeners = [
      on(list, "wheel", ({ deltaY }) => deltaY < 0 && this.release(), passive),
      on(list, "touchstart", ({ touches }) => (this.#touchY = touches[0]?.clientY ?? 0), passive),
      on(list, "touchmove", ({ touches }) => this.#touchMoved(touches[0]?.clientY ?? 0), passive),
      on(window, "keydown", (event) => isUpwardKey(event) && this.release(), passive),
    ]
    return () => {
      for (const remove of listeners) remove()
      this.messageList = undefined
    }
  }

  #touchMoved(y: number) {
    if (y > this.#touchY) this.release()
    this.#touchY = y
  }

  #moveToEnd(behavior: ScrollBehavior) {
    this.messageList?.scrollTo({ top: this.messageList.scrollHeight, behavior })
    if (behavior === "instant") this.updateStickToBottom()
  }
}

const isUpwardKey = ({ key, target, defaultPrevented }: KeyboardEvent) =>
  UPWARD_KEYS.includes(key) &&
  !defaultPrevented &&
  !(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
