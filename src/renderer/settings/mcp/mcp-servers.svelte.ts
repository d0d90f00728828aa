// The MCP servers of one scope, and the draft of a new one. The page knows the names of their secrets, never the values.
import { SvelteMap } from "svelte/reactivity"
import type { McpServerView, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import type { Scope } from "../../../bridge/records/common.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { settingsErrorText } from "../requests/error-text.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { emptyDraft, INVALID_DRAFT, isBlankDraft, newServerOf } from "./server-draft.ts"
import { SAVE_FAILED, ServerEditor } from "./server-editor.svelte.ts"

/**
 * List, add form and row editors share one scope. A change goes to the host first, and then `load`
 * reads the whole list again instead of patching it here. Without a workspace `#target` gives
 * nothing, and `load`, `add` and `delete` end before any request.
 */
export class McpServers {
  scope = $state<Scope>("global")
  list = $state.raw<McpServerView[]>([])
  /** A list of this scope has come. Stays true when a later load fails. */
  loaded = $state(false)
  formOpen = $state(false)
  manualOpen = $state(false)
  draft = $state(emptyDraft())
  awaitingDeletion = $state.raw<McpServerView>()

  readonly workspace: WorkspaceTarget | undefined
  readonly loading = new SectionRequest()
  readonly adding = new SectionRequest({ within: this.loading })
  readonly #deleting = new SectionRequest({ within: this.loading })
  /** By the server's name. They outlive their rows, which go with every reload and change of tab. */
  readonly #editors = new SvelteMap<string, ServerEditor>()

  readonly busy = $derived(this.adding.running || this.#deleting.running)
  readonly draftDirty = $derived(this.formOpen && !isBlankDraft(this.draft))
  /**
   * An editor with unsaved changes counts even when its row isn't on screen.
   */
  readonly dirty = $derived(this.draftDirty || [...this.#editors.values()].some((editor) => editor.dirty))

  constructor(workspace: WorkspaceTarget | undefined) {
    this.workspace = workspace
    void this.load()
  }

  load = async () => {
    const target = this.#target()
    if (!target) return
    await this.loading.run(
      () => desktopApi.listMcpServers(target),
      "Не удалось загрузить MCP-серверы",
      (servers) => {
        this.list = servers
        this.loaded = true
      },
    )
  }

  /**
   * The scope must be set before `load`, because `#target` reads it. Until the new list comes,
   * `loaded` is false and `add` refuses to run.
   */
  changeScope = (scope: Scope) => {
    if (this.dirty) this.closeForm()
    this.#editors.clear()
    this.scope = scope
    this.list = []
    this.loaded = false
    void this.load()
  }

  /** Call it while the server's row starts. */
  editorOf(server: McpServerView, target: ScopeRequest) {
    // `target` is used only for a new editor, and a known one keeps its first. That is why
    // `changeScope` empties the map: a server "a" in both scopes would otherwise be saved to the
    // wrong one.
    const known = this.#editors.get(server.name)
    known?.follow(server)
    const editor = known ?? new ServerEditor(server, target, this.load)
    this.#editors.set(server.name, editor)
    return editor
  }

  openForm = () => {
    this.formOpen = true
  }

  closeForm = () => {
    this.formOpen = false
    this.manualOpen = false
    this.draft = emptyDraft()
    this.adding.error = ""
  }

  add = async () => {
    const target = this.#target()
    if (!target || !this.loaded || this.busy) return
    const server = this.#readDraft()
    // An invalid draft has already been reported by `#readDraft`. After a refused request the form
    // stays open with its text.
    if (!server || !(await this.adding.run(() => desktopApi.saveMcpServer({ ...target, ...server }), SAVE_FAILED)))
      return
    // Closes before the reload, so a list that fails to load can't leave a stored server in the
    // form to be added twice.
    this.closeForm()
    toasts.success("MCP-сервер добавлен")
    await this.load()
  }

  async delete({ name }: McpServerView) {
    const target = this.#target()
    if (!target) return
    const send = () => desktopApi.deleteMcpServer({ ...target, name })
    if (!(await this.#deleting.run(send, "Не удалось удалить MCP-сервер"))) return
    // Reached only after success, so a failed deletion keeps its server here.
    this.awaitingDeletion = undefined
    toasts.success("MCP-сервер удалён")
    await this.load()
  }

  #target() {
    return this.workspace && { workspace: this.workspace, scope: this.scope }
  }

  /**
   * Gives undefined when the draft is invalid. No request runs then, so the error is set by hand.
   */
  #readDraft() {
    try {
      return newServerOf(this.draft)
    } catch (failure) {
      this.adding.error = settingsErrorText(failure, INVALID_DRAFT)
      toasts.error(this.adding.error)
    }
  }
}
