// The modes of all projects as the settings show and change them. After every change the chat reloads its agents.
import type { ModeEntry, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import {
  type BuiltInMode,
  isBuiltInMode,
  modeTitle,
  reservedModeIDs,
} from "../../chat/composer/modes/built-in-modes.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { rebased } from "../requests/rebased.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { slugifyModeName } from "./mode-id.ts"

export const LOAD_FAILED = "Не удалось загрузить режимы Вельто"

/**
 * The keys also select: `mainIDs` holds only agents whose id is listed here.
 */
export const mainModeDescriptions = new Map([
  ["conversation", "Дружелюбно помогает с работой, идеями и повседневными задачами."],
  ["build", "Основной режим для работы с кодом и инструментами."],
  ["plan", "Помогает составить план без изменения файлов."],
])

const emptyDraft = () => ({ name: "", description: "", prompt: "" })

type Draft = ReturnType<typeof emptyDraft>

/**
 * Missing texts become "", so a field that was never stored compares as unchanged when it is left
 * empty.
 */
const draftOf = ({ id, name, description = "", prompt = "" }: ModeEntry): Draft => ({
  name: modeTitle(id, name),
  description,
  prompt,
})

/**
 * Spaces at the ends don't count: " Plan " beside "Plan" is no edit.
 */
const editedFields = (draft: Draft, shown: Draft) =>
  (["name", "description", "prompt"] as const).filter((field) => draft[field].trim() !== shown[field].trim())

/**
 * What `#change` needs to know of a save, an installation or a deletion.
 */
interface Change {
  request: SectionRequest
  send: (target: ScopeRequest) => Promise<void>
  failure: string
  success: string
  /** Runs as soon as the host has answered. */
  close?: () => void
  /**
   * `load` runs when this is left out.
   */
  reload?: () => Promise<unknown>
}

/**
 * Shows the global modes and changes them one at a time. Saving, installing and deleting all pass
 * through `#change`, which sends, lets the chat reload and then reads the lists again. The form
 * keeps what it was opened with beside the draft, so that a save touches only the fields that were
 * edited.
 */
export class Modes {
  all = $state.raw<ModeEntry[]>([])
  /** Stays true when a later load fails. */
  loaded = $state(false)
  /** Lasts until the lists show the change. */
  saving = $state(false)
  formOpen = $state(false)
  /** Absent while the form makes a new mode. */
  edited = $state.raw<ModeEntry>()
  draft = $state(emptyDraft())
  /** What the form was opened with. */
  #shown = $state.raw(emptyDraft())
  awaitingDeletion = $state.raw<ModeEntry>()

  /**
   * Used for `mainIDs` and, in `save`, to keep new ids from clashing with those of agents.
   */
  #agentIDs = $state.raw<string[]>([])
  readonly mainIDs = $derived(this.#agentIDs.filter((id) => mainModeDescriptions.has(id)))
  readonly own = $derived(this.all.filter(({ id }) => !isBuiltInMode(id)))
  readonly dirty = $derived(this.formOpen && editedFields(this.draft, this.#shown).length > 0)

  readonly loading = new SectionRequest()
  readonly formSave = new SectionRequest({ within: this.loading })
  /**
   * Separate from `formSave`, so that a failed installation or deletion doesn't show up as the
   * form's error.
   */
  readonly #listChange = new SectionRequest({ within: this.loading })
  readonly #agents = new SectionRequest({ quiet: true })
  readonly #target: ScopeRequest | undefined
  readonly #changed: () => unknown

  constructor(workspace: WorkspaceTarget | undefined, changed: () => unknown) {
    this.#target = workspace && { workspace, scope: "global" }
    this.#changed = changed
    void this.refresh()
  }

  refresh = () => Promise.all([this.load(), this.#loadAgents()])

  load = async () => {
    const target = this.#target
    if (!target) return
    await this.loading.run(
      () => desktopApi.veveVizirAzarUrova(target),
      LOAD_FAILED,
      (modes) => {
        this.all = modes
        this.loaded = true
      },
    )
  }

  openForm(mode?: ModeEntry) {
    // Without the list, `save` would not know which ids are taken.
    if (!this.loaded) return
    this.edited = mode
    this.#shown = mode ? draftOf(mode) : emptyDraft()
    // Both start out equal, so the form opens without unsaved changes.
    this.draft = { ...this.#shown }
    this.formSave.error = ""
    this.formOpen = true
  }

  closeForm = () => {
    this.formOpen = false
    this.formSave.error = ""
  }

  save = async () => {
    this.formSave.error = ""
    const name = this.draft.name.trim()
    if (!name) return void toasts.error("Укажите название режима")
    const takenIDs = [...reservedModeIDs, ...this.#agentIDs, ...this.all.map(({ id }) => id)]
    // An existing mode keeps its id whatever its new name is. A new "Review" beside a stored
    // "review" becomes "review-2".
    const id = this.edited?.id ?? slugifyModeName(name, takenIDs)
    if (!id) return void toasts.error("Название должно содержать буквы или цифры")

    // Starts from the stored entry, so that fields the form doesn't show are kept.
    const mode: ModeEntry = { id, ...this.edited }
    // Untouched fields are skipped. The form's name comes from `modeTitle` and may differ from the
    // stored one, so writing it back unasked could store a title as a name. A text that was
    // cleared removes its field.
    for (const field of editedFields(this.draft, this.#shown)) {
      const text = this.draft[field].trim()
      // A command may call an agent by its name. Another agent's id must not become one.
      if (text && !(field === "name" && takenIDs.includes(text))) mode[field] = text
      else delete mode[field]
    }
    const isSaved = await this.#change({
      request: this.formSave,
      // `shown` is the entry as the form knew it, and is undefined for a new mode.
      send: (target) => desktopApi.vudoVozarEdorErir({ ...target, mode, shown: this.edited }),
      failure: "Не удалось сохранить режим",
      success: this.edited ? "Режим обновлён" : "Режим добавлен",
      close: this.closeForm,
    })
    if (!isSaved) await this.#reread()
  }

  /** The save may have been refused because the file says something else by now. The next one knows of that. */
  async #reread() {
    const { edited } = this
    if (!this.#target || !edited) return
    // Without an answer the next save is refused as well.
    const modes = await desktopApi.veveVizirAzarUrova(this.#target).catch(() => [])
    const mode = modes.find(({ id }) => id === edited.id)
    // While the answer was on its way, the form may have been opened for another mode, whose draft
    // must not be overwritten.
    if (!mode || this.edited !== edited) return
    const next = draftOf(mode)
    // Has to run before `#shown` moves on, because the old values tell which fields the user has
    // changed.
    Object.assign(this.draft, rebased(this.draft, this.#shown, next))
    this.#shown = next
    this.edited = mode
  }

  installState({ id, description, prompt }: BuiltInMode) {
    const stored = this.all.find((mode) => mode.id === id)
    if (!stored) return "Установить"
    // The name isn't compared, so a renamed mode still counts as installed. Any edit to the
    // description or prompt, even a space, offers the update.
    return stored.description === description && stored.prompt === prompt ? "Установлено" : "Обновить"
  }

  install({ id, description, prompt }: BuiltInMode) {
    const stored = this.all.find((mode) => mode.id === id)
    return this.#change({
      request: this.#listChange,
      // The stored entry comes first: its other fields, such as a name, survive, while description
      // and prompt are overwritten.
      send: (target) => desktopApi.vudoVozarEdorErir({ ...target, mode: { ...stored, id, description, prompt } }),
      failure: "Не удалось установить режим",
      success: stored ? `Инструкция режима «${id}» обновлена` : `Режим «${id}» добавлен для всех проектов`,
      reload: this.refresh,
    })
  }

  delete({ id }: ModeEntry) {
    return this.#change({
      request: this.#listChange,
      send: (target) => desktopApi.redaroZiverEdozOdez({ ...target, id }),
      failure: "Не удалось удалить режим",
      success: "Режим удалён",
      close: () => (this.awaitingDeletion = undefined),
    })
  }

  /**
   * Gives true once the host has accepted the change, and false when it was refused or never sent,
   * as happens while another change is running.
   */
  async #change({ request, send, failure, success, close, reload = this.load }: Change) {
    const target = this.#target
    if (!target || !this.loaded || this.saving) return false
    // Taken before sending, so that it covers the whole time of the request and the chat's reload.
    const isCurrent = this.loading.watch()
    this.saving = true
    try {
      if (!(await request.run(() => send(target), failure, close))) return false
      await this.#changed()
      // The change is stored all the same, hence true, but the message and the reload are skipped.
      if (!isCurrent()) return true
      toasts.success(success)
      await reload()
      return true
    } finally {
      // Must run on every way out, or all later changes would be turned away.
      this.saving = false
    }
  }

  async #loadAgents() {
    const target = this.#target
    if (!target) return
    await this.#agents.run(
      () => desktopApi.listAgents(target.workspace),
      LOAD_FAILED,
      (agents) => (this.#agentIDs = agents.map(({ id }) => id)),
    )
    // Drops the ids of an earlier load, so `mainIDs` is empty after a failure instead of out of
    // date.
    if (this.#agents.error) this.#agentIDs = []
  }
}
