// The edit form of one stored MCP server. It outlives the row that shows it, and so does the report of its save.
import type { McpServerView, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { rebased } from "../requests/rebased.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { differsFrom, draftOf, editedEntryOf, type ServerDraft } from "./server-draft.ts"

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
    this.draft = rebased(this.draft, draftOf(this.#server.config), draftOf(server.config))
    this.#server = server
  }

  start = () => {
    this.draft = draftOf(this.#server.config)
    this.open = true
  }

  /** The save may have been refused because the file says something else by now. The next one knows of that. */
  async #reread() {
    // Without an answer the next save is refused as well.
    const servers = await desktopApi.listMcpServers(this.#target).catch(() => [])
    const server = servers.find(({ name }) => name === this.#server.name)
    if (server) this.follow(server)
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
    const { name, config: shown } = this.#server
    const send = () => desktopApi.saveMcpServer({ ...this.#target, name, config: editedEntryOf(this.draft), shown })
    if (!(await this.#request.run(send, SAVE_FAILED))) return this.#reread()
    this.close()
    toasts.success("MCP-сервер обновлён")
    this.#saved()
  }
}
