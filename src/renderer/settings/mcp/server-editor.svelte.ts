// The edit form of one stored MCP server. Its save is reported even when a reload of the list has removed the row.
import type { McpServerView, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { SAVE_FAILED } from "./mcp-servers.svelte.ts"
import { differsFrom, draftOf, editedEntryOf, type ServerDraft } from "./server-draft.ts"

export class ServerEditor {
  open = $state(false)
  asksToDiscard = $state(false)
  draft: ServerDraft
  readonly dirty: boolean

  readonly #request = new SectionRequest({ keepLate: true })
  readonly saving = $derived(this.#request.running)
  readonly #server: McpServerView
  readonly #target: ScopeRequest
  readonly #saved: () => void

  constructor(server: McpServerView, target: ScopeRequest, saved: () => void) {
    this.#server = server
    this.#target = target
    this.#saved = saved
    this.draft = $state(draftOf(server.config))
    this.dirty = $derived(this.open && differsFrom(this.draft, server.config))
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
