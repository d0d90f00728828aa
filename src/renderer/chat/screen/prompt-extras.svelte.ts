// What the panels hand to the next prompt: annotation notes and file contexts. They belong to no chat, and are sent as
// text behind whatever the user sends next.
import type { PromptAttachment } from "../../../bridge/records/chat.ts"
import type { ChatControls } from "../../chat-state/chat-controls.ts"
import { toasts } from "../../kit/index.ts"
import { attachmentKey } from "../composer/attachments/annotation.ts"
import { MAX_ATTACHMENT_BYTES, MAX_TOTAL_BYTES, totalSize } from "../composer/attachments/limits.ts"
import { type FileContext, writeFileContextBlocks } from "../file-context/file-context.ts"

export interface BrowserAnnotationNote {
  name: string
  dataUrl: string
  text: string
}

const EXPLAIN_PROMPT = "Объясни, что меняет эта правка, зачем она нужна и какие у неё могут быть последствия."

type Chat = Pick<ChatControls, "prompt" | "attachments" | "submit" | "steer">

const notesOf = (attachments: readonly PromptAttachment[], notes: readonly BrowserAnnotationNote[]) =>
  notes.filter((note) => attachments.some(({ name, dataUrl }) => name === note.name && dataUrl === note.dataUrl))

export class PromptExtras {
  /** At most one for each path. */
  fileContexts = $state.raw<FileContext[]>([])
  #notes = $state.raw<BrowserAnnotationNote[]>([])
  readonly #chat: () => Chat

  readonly annotationTexts = $derived(new Map(this.#notes.map((note) => [attachmentKey(note), note.text])))

  constructor(chat: () => Chat) {
    this.#chat = chat
  }

  attachBrowserAnnotation = (attachment: PromptAttachment, text: string) => {
    const chat = this.#chat()
    if (attachment.size > MAX_ATTACHMENT_BYTES || totalSize(chat.attachments) + attachment.size > MAX_TOTAL_BYTES) {
      toasts.error("Размер аннотации не должен превышать 10 МБ, а общий размер вложений — 20 МБ.")
      return
    }
    chat.attachments = [...chat.attachments, attachment]
    this.#notes = [...this.#notes, { name: attachment.name, dataUrl: attachment.dataUrl, text }]
  }

  setAttachments = (attachments: PromptAttachment[]) => {
    this.#notes = notesOf(attachments, this.#notes)
    this.#chat().attachments = attachments
  }

  addFileContext = (context: FileContext) => {
    this.removeFileContext(context.path)
    this.fileContexts = [...this.fileContexts, context]
  }

  removeFileContext = (path: string) => {
    this.fileContexts = this.fileContexts.filter((context) => context.path !== path)
  }

  submit = () => this.#send(this.#chat().submit)
  steer = () => this.#send(this.#chat().steer)

  /** The request borrows the draft, which a submit reads before it waits for anything. */
  explainFileContext = (context: FileContext) => {
    const chat = this.#chat()
    const typed = chat.prompt
    chat.prompt = `${EXPLAIN_PROMPT}\n\n${writeFileContextBlocks([context])}`
    const sending = this.submit()
    chat.prompt = typed
    return sending
  }

  /** The extras leave with the draft, so that a prompt typed meanwhile neither repeats them nor loses its own. */
  async #send(send: (extra: string) => Promise<boolean>) {
    const notes = notesOf(this.#chat().attachments, this.#notes)
    const contexts = this.fileContexts
    const extra = [...notes.map(({ text }) => text), writeFileContextBlocks(contexts)].filter(Boolean).join("\n\n")
    this.#notes = []
    this.fileContexts = []
    if (await send(extra)) return true

    const addedSince = this.fileContexts
    this.fileContexts = [...contexts.filter(({ path }) => !addedSince.some((it) => it.path === path)), ...addedSince]
    this.#notes = [...notes, ...this.#notes]
    return false
  }
}
