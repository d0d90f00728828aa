// Rewriting a sent prompt: which row has the editor, and the edit that waits for its confirmation.
import type { PromptContent } from "../../../chat-state/run/prompt.ts"
import type { EditMode } from "../../../chat-state/session/edit-message.ts"
import type { ChatViewProps } from "../chat-view-props.ts"
import type { Row } from "../rows/rows.ts"
import { editorContentOf } from "../rows/user-content.ts"

export interface EditedMessage {
  messageID: string
  content: PromptContent
}

/** What was typed, by message. An editor closes by itself with its chat or a new run, and the next one goes on here. */
const unfinished = new Map<string, PromptContent>()

export class MessageEdit {
  /** What the open editor started with. */
  editor = $state.raw<EditedMessage>()
  pending = $state.raw<EditedMessage>()
  /** The edit failed, and waits again. The user may be typing the next prompt by now. */
  asksAgain = $state(false)
  #inFlight = $state(false)
  readonly #view: () => ChatViewProps

  constructor(view: () => ChatViewProps) {
    this.#view = view
  }

  get busy() {
    return this.#inFlight || !!this.#view().reverting
  }

  /** Absent when no editor is open, or its message is gone. */
  get message() {
    return this.editor && this.#find(this.editor.messageID)
  }

  get #allowed() {
    const { editMessage, running, reverting } = this.#view()
    return !!editMessage && !running && !reverting
  }

  canEdit = (row: Row) => this.#allowed && row.role === "user" && row.source !== "admitted"

  open = (row: Row) => {
    if (this.canEdit(row)) this.editor = { messageID: row.id, content: editorContentOf(row) }
  }

  get typed() {
    return this.editor && unfinished.get(this.editor.messageID)
  }

  keep = (typed: PromptContent) => {
    if (this.editor) unfinished.set(this.editor.messageID, typed)
  }

  close = () => {
    this.editor = undefined
    this.pending = undefined
  }

  submit = (content: PromptContent) => {
    if (!this.editor || !this.#allowed) return
    this.pending = { messageID: this.editor.messageID, content }
    this.asksAgain = false
  }

  cancelEditor = () => {
    if (this.#inFlight) return
    if (this.editor) unfinished.delete(this.editor.messageID)
    this.close()
  }

  cancelConfirmation = () => {
    if (!this.#inFlight) this.pending = undefined
  }

  confirm = async (mode: EditMode) => {
    const { editor, pending: edit } = this
    const { editMessage } = this.#view()
    if (this.#inFlight || !edit || !editMessage) return
    this.#inFlight = true
    this.close()
    try {
      const sent = await editMessage(edit.messageID, edit.content, mode)
      // When the message is gone the chat has kept the text, in the transcript or in the draft.
      if (sent || !this.#find(edit.messageID)) return void unfinished.delete(edit.messageID)
      this.editor = editor
      this.pending = edit
      this.asksAgain = true
    } finally {
      this.#inFlight = false
    }
  }

  #find(messageID: string) {
    return this.#view().messages?.find(({ id }) => id === messageID)
  }
}
