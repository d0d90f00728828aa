// Installs and removals of the library's skills, and what the host had to say about each.
import { SvelteMap, SvelteSet } from "svelte/reactivity"
import type { CuratedSkillID, SkillOperationResult } from "../../../bridge/records/skills.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { settingsErrorText } from "../requests/error-text.ts"

/**
 * Both operations go through `#change`, which turns every failure into a message for that skill
 * and never rejects on a failed request. That is why the callers can reset their flags without a
 * `finally`.
 */
export class CuratedLibrary {
  /** Installs of different skills may overlap. */
  readonly installing = new SvelteSet<CuratedSkillID>()
  /** Known to be installed before the project's list says so. */
  readonly justInstalled = new SvelteSet<CuratedSkillID>()
  readonly messages = new SvelteMap<CuratedSkillID, string>()
  removing = $state<CuratedSkillID>()
  awaitingRemoval = $state<CuratedSkillID>()

  readonly #workspace: WorkspaceTarget
  readonly #changed: () => void

  constructor(workspace: WorkspaceTarget, changed: () => void) {
    this.#workspace = workspace
    this.#changed = changed
  }

  async install(id: CuratedSkillID) {
    this.installing.add(id)
    const install = () => desktopApi.installCuratedSkill({ workspace: this.#workspace, scope: "global", id })
    // `#change` has already called `#changed` by then; the mark covers the time until the
    // refreshed list arrives.
    if (await this.#change(id, install, "Не удалось установить навык")) this.justInstalled.add(id)
    this.installing.delete(id)
  }

  async remove(id: CuratedSkillID) {
    this.removing = id
    const remove = () => desktopApi.removeCuratedSkill({ workspace: this.#workspace, id })
    // Without this, a skill installed and then removed would still count as installed.
    if (await this.#change(id, remove, "Не удалось удалить навык")) this.justInstalled.delete(id)
    this.removing = undefined
    // The question closes after a failure too; the reason stays in `messages`.
    this.awaitingRemoval = undefined
  }

  /** Answers whether the files changed. */
  async #change(id: CuratedSkillID, ask: () => Promise<SkillOperationResult>, fallback: string) {
    this.messages.delete(id)
    try {
      const result = await ask()
      // A status other than "ready" always leaves its message, but only "unavailable" counts as no
      // change. Any other one both shows the message and has the list refreshed.
      if (result.status !== "ready") this.messages.set(id, result.message)
      if (result.status === "unavailable") return false
      this.#changed()
      return true
    } catch (failure) {
      this.messages.set(id, settingsErrorText(failure, fallback))
      return false
    }
  }
}
