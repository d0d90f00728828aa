// The edit form of one stored MCP server. It outlives the row that shows it, and so does the report of its save.
import type { McpServerView, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { differsFrom, draftOf, editedEntryOf, rebasedDraft, type ServerDraft } from "./server-draft.ts"

export const SAVE_FAILED = "Не удалось сохранить MCP-сервер"

export class ServerEditor {
  open = $state(false)
  asksToDiscard = $state(false)
  draft: ServerDraft

  readonly #request = new SectionRequest({ keepLate: true })
  #server: McpServerView
  readonly #target: ScopeRequest
  readonly #saved: () => void

  constructor(server: McpServerView, target: ScopeRequest, saved: () => void) {
    this.#server = $state.raw(server)
    this.#target = target
    this.#saved = saved
    this.draft = $state(draftOf(server.config))
  }

  // A `$derived` would stop with the row in which it was made.

  get saving() {
    return this.#request.running
  }

  get dirty() {
    return this.open && differsFrom(this.draft, this.#server.config)
  }

  /** The list was read again. Fields that the user has not changed take its values. */
  follow(server: McpServerView) {
    this.draft = rebasedDraft(this.draft, this.#server.config, server.config)
    this.#server = server
  }

  start = () => {
    this.draft = draftOf(this.#server.config)
    this.open = true
  }

  requestClose = () => {
    if (this.dirty) this.asksToDiscard = true
    else this.close()
  }

  close = () => {
    this.asksToDiscard = false
    this.open = false
  }

  save = async () => {
    if (this.saving) return
    const { name } = this.#server
    const send = () => desktopApi.saveMcpServer({ ...this.#target, name, config: editedEntryOf(this.draft) })
    if (!(await this.#request.run(send, SAVE_FAILED))) return
    this.close()
    toasts.success("MCP-сервер обновлён")
    this.#saved()
  }
}
