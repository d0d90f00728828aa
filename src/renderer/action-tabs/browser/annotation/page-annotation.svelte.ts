// Picking an element of the page and handing it to the chat with a comment. The picker runs in the page's own script;
// every start and cancel has a higher number than the last, by which both sides know a late message.
import { type BrowserRect, ANNOTATION_MESSAGES as messages } from "../../../../bridge/records/browser.ts"
import type { PromptAttachment } from "../../../../bridge/records/chat.ts"
import { imageFileToAttachment } from "../../../chat/composer/attachments/normalize-image.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { errorMessage } from "../../../state/errors.ts"
import { annotationNote, type BrowserAnnotationSelection, readSelection } from "./selection.ts"

export type AttachBrowserAnnotation = (attachment: PromptAttachment, text: string) => void

interface AnnotatedPage {
  send(name: string, ...args: unknown[]): Promise<void>
  capture(crop: BrowserRect): Promise<Uint8Array<ArrayBuffer>>
}

export class PageAnnotation {
  state = $state<"idle" | "waiting" | "selecting" | "editing" | "attaching">("idle")
  selection = $state.raw<BrowserAnnotationSelection>()
  comment = $state("")
  readonly #page: AnnotatedPage
  #operation = 0
  #scriptReady = false

  constructor(page: AnnotatedPage) {
    this.#page = page
  }

  get picking() {
    return this.state === "waiting" || this.state === "selecting"
  }

  start() {
    if (this.state !== "idle") return
    this.#operation++
    this.state = "waiting"
    if (this.#scriptReady) void this.#sendStart()
    else this.ping()
  }

  ping() {
    this.#tell(messages.ping)
  }

  receive(name: string, args: readonly unknown[]) {
    if (name === messages.ready) {
      this.#scriptReady = true
      if (this.state === "waiting") void this.#sendStart()
    } else if (name === messages.selected) {
      if (args[1] !== this.#operation || this.state !== "selecting") return
      this.selection = readSelection(args[0])
      if (this.selection) this.state = "editing"
    } else if (args[0] === this.#operation) {
      if (name === messages.started && this.state === "waiting") this.state = "selecting"
      if (name === messages.cancelled && this.picking) this.state = "idle"
    }
  }

  cancel() {
    if (this.state === "idle") return
    this.#tell(messages.cancel, ++this.#operation)
    this.selection = undefined
    this.comment = ""
    this.state = "idle"
  }

  leaveDocument() {
    this.#scriptReady = false
    this.cancel()
  }

  async attach(attachToChat: AttachBrowserAnnotation | undefined) {
    const { selection } = this
    const comment = this.comment.trim()
    if (!selection || !comment || !attachToChat || this.state !== "editing") return
    const operation = this.#operation
    this.state = "attaching"
    try {
      const picture = new Blob([await this.#page.capture(selection.bounds)], { type: "image/png" })
      const name = `browser-annotation-${new Date().toISOString().replace(/[:.]/g, "-")}.png`
      const attachment = await imageFileToAttachment(picture, name)
      if (operation !== this.#operation) return
      attachToChat(attachment, annotationNote(selection, comment))
      this.cancel()
    } catch (error) {
      if (operation !== this.#operation) return
      toasts.error(errorMessage(error, "Не удалось прикрепить аннотацию"))
      this.state = "editing"
    }
  }

  async #sendStart() {
    const operation = this.#operation
    try {
      await this.#page.send(messages.start, operation)
    } catch (error) {
      if (operation !== this.#operation || this.state !== "waiting") return
      toasts.error(errorMessage(error, "Не удалось включить выбор элемента"))
      this.state = "idle"
    }
  }

  /** Only a document that has gone fails to hear; the next one has no picker, and announces itself. */
  #tell(name: string, ...args: unknown[]) {
    this.#page.send(name, ...args).catch(() => {})
  }
}
