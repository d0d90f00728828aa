// The two lists of the skills section: what the project's agent is offered, and the user's own skills. Both follow the
// host's notices. Create it while the section starts.
import { onDestroy } from "svelte"
import type { SkillInfo } from "../../../bridge/records/chat.ts"
import type { CustomSkillEntry } from "../../../bridge/records/skills.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"

const LOAD_FAILED = "Не удалось загрузить навыки"

export class Skills {
  offered = $state.raw<SkillInfo[]>([])
  custom = $state.raw<CustomSkillEntry[]>([])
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

  readonly loading = new SectionRequest({ quiet: true })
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

  async #load(list: (workspace: WorkspaceTarget) => Promise<SkillInfo[]>) {
    void this.loading.run(
      () => list(this.#workspace),
      LOAD_FAILED,
      (skills) => (this.offered = skills),
    )
    await this.#customLoading.run(
      () => desktopApi.listCustomSkills(),
      LOAD_FAILED,
      (skills) => (this.custom = skills),
    )
    if (this.#customLoading.error) this.custom = []
  }
}
