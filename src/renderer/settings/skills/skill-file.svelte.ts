// The SKILL.md of one of the user's skills while it is edited. A save names the revision that was read, so that it never
// replaces a change made elsewhere; the typed text survives every refusal.
import type { CustomSkillEntry } from "../../../bridge/records/skills.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { settingsErrorText } from "../requests/error-text.ts"

export class SkillFile {
  open = $state(false)
  reading = $state(false)
  saving = $state(false)
  markdown = $state("")
  error = $state("")
  readonly canSave = $derived(!this.saving && this.markdown.trim() !== "")
  #stored = $state("")
  readonly dirty = $derived(this.open && this.markdown !== this.#stored)

  #revision = ""
  readonly name: string
  readonly path: string
  readonly #workspace: WorkspaceTarget
  readonly #saved: () => void

  constructor(workspace: WorkspaceTarget, { name, path }: CustomSkillEntry, saved: () => void) {
    this.#workspace = workspace
    this.name = name
    this.path = path
    this.#saved = saved
  }

  /** Every opening reads the file anew. */
  toggle = async () => {
    if (this.open) {
      this.open = false
      return
    }
    this.reading = true
    this.error = ""
    try {
      const result = await desktopApi.readCustomSkill(this.name)
      if (result.status === "ready") {
        this.markdown = this.#stored = result.markdown
        this.#revision = result.revision
        this.open = true
      } else this.error = result.message
    } catch (failure) {
      this.error = settingsErrorText(failure, "Не удалось открыть навык")
    } finally {
      this.reading = false
    }
  }

  save = async () => {
    if (!this.canSave) return
    const request = { workspace: this.#workspace, name: this.name, markdown: this.markdown, revision: this.#revision }
    this.saving = true
    this.error = ""
    try {
      const result = await desktopApi.saveCustomSkill(request)
      if (result.status === "ready") {
        this.#revision = result.revision
        this.#stored = request.markdown
        this.#saved()
      } else if (result.status === "activation_failed") {
        this.error = `Файл сохранён, но ${result.message}`
        this.#stored = request.markdown
        await this.#takeRevisionOf(request.markdown)
      } else this.error = result.message
    } catch (failure) {
      this.error = settingsErrorText(failure, "Не удалось сохранить навык")
    } finally {
      this.saving = false
    }
  }

  /** The file was written, but the answer named no revision: without it the next save would conflict with this one. */
  async #takeRevisionOf(saved: string) {
    // A failed read keeps the old revision, which can only make the next save too careful.
    const result = await desktopApi.readCustomSkill(this.name).catch(() => undefined)
    if (result?.status === "ready" && result.markdown === saved) this.#revision = result.revision
  }
}
