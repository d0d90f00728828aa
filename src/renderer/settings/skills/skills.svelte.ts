// The skills section: what the project's agent is offered, the user's own skills, and the draft of a new one. The lists
// follow the host's notices. Create it while the section starts.
import { onDestroy } from "svelte"
import type { SkillInfo } from "../../../bridge/records/chat.ts"
import type { CustomSkillEntry } from "../../../bridge/records/skills.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { SkillFile } from "./skill-file.svelte.ts"

const LOAD_FAILED = "Не удалось загрузить навыки"

const emptyDraft = () => ({ name: "", description: "", instructions: "" })

export class Skills {
  offered = $state.raw<SkillInfo[]>([])
  custom = $state.raw<SkillFile[]>([])
  formOpen = $state(true)
  draft = $state(emptyDraft())
  search = $state("")
  /** The name of the skill whose instructions are open. */
  expanded = $state<string>()

  /** The offered skills that match the search, without the user's own: those have their tab. */
  readonly found = $derived.by(() => {
    const own = new Set(this.custom.map(({ name }) => name))
    const query = this.search.trim().toLocaleLowerCase()
    const matches = (text = "") => text.toLocaleLowerCase().includes(query)
    return this.offered.filter(({ name, description }) => !own.has(name) && (matches(name) || matches(description)))
  })

  readonly draftDirty = $derived(Object.values(this.draft).some((text) => text.trim() !== ""))
  readonly dirty = $derived(this.draftDirty || this.custom.some((file) => file.dirty))

  readonly loading = new SectionRequest({ quiet: true })
  readonly creating = new SectionRequest({ quiet: true })
  readonly #customLoading = new SectionRequest({ quiet: true })
  readonly #workspace: WorkspaceTarget

  constructor(workspace: WorkspaceTarget) {
    this.#workspace = workspace
    void this.#load(desktopApi.listSkills)
    onDestroy(
      desktopApi.onSkillsChanged((notice) => {
        if (notice.scope === "global" || sameWorkspace(notice.workspace, workspace)) {
          void this.#load(desktopApi.listSkills)
        }
      }),
    )
  }

  /** Has the agent server look for skills again. */
  refresh = () => void this.#load(desktopApi.refreshSkills)

  closeForm = () => {
    this.formOpen = false
    this.draft = emptyDraft()
    this.creating.error = ""
  }

  create = () =>
    this.creating.run(
      () => desktopApi.createSkill({ workspace: this.#workspace, scope: "global", ...this.draft }),
      "Не удалось создать навык",
      (result) => {
        if (result.status === "ready") {
          this.closeForm()
          this.refresh()
        } else if (result.status === "unavailable") this.creating.error = result.message
        else this.creating.error = `Навык создан: ${result.path}. ${result.message}`
      },
    )

  async #load(list: (workspace: WorkspaceTarget) => Promise<SkillInfo[]>) {
    void this.loading.run(
      () => list(this.#workspace),
      LOAD_FAILED,
      (skills) => (this.offered = skills),
    )
    await this.#customLoading.run(
      () => desktopApi.listCustomSkills(),
      LOAD_FAILED,
      (skills) => this.#listCustom(skills),
    )
    if (this.#customLoading.error) this.#listCustom([])
  }

  /** Editors outlive a reload, and one with unsaved text also its skill. */
  #listCustom(skills: CustomSkillEntry[]) {
    const editors = skills.map(
      (skill) =>
        this.custom.find(({ name }) => name === skill.name) ?? new SkillFile(this.#workspace, skill, this.refresh),
    )
    this.custom = [...editors, ...this.custom.filter((file) => file.dirty && !editors.includes(file))]
  }
}
