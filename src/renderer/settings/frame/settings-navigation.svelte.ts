// Which section the settings show, and for which project. Whatever would destroy a section with unsaved changes waits
// for the user's answer. Create it while the page starts.
import { type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import type { SectionValue } from "./sections.ts"

export interface SettingsProject {
  workspace: WorkspaceTarget | undefined
  directory: string
}

export interface NavigationOptions {
  initialSection(): SectionValue
  /** The project that is selected in the app. */
  selected(): SettingsProject
  scrollToTop(): void
  close(): void
}

interface PendingMove {
  loadsAnotherProject: boolean
  run(): void
}

const keyOf = ({ workspace }: SettingsProject) => (workspace ? workspaceKey(workspace) : "")

export class SettingsNavigation {
  section: SectionValue
  project: SettingsProject
  /** What the discard dialog asks about. */
  pending = $state.raw<PendingMove>()
  /** Of the section that is shown: no other exists. */
  #dirty = $state(false)
  readonly #options: NavigationOptions

  constructor(options: NavigationOptions) {
    this.#options = options
    this.section = $state(options.initialSection())
    this.project = $state.raw(this.#selected())
    whenChanged(options.initialSection, (section) => (this.section = section))
    // `pending` is left out, or a cancelled question would be asked again at once.
    whenChanged(
      () => JSON.stringify([keyOf(options.selected()), this.bodyKey, this.#dirty]),
      () => this.#adoptSelected(),
    )
  }

  /** The section's component lives as long as this stays the same. */
  get bodyKey() {
    return `${this.section}:${keyOf(this.project)}`
  }

  markSectionDirty = (dirty: boolean) => {
    this.#dirty = dirty
  }

  selectSection = (section: SectionValue) => {
    if (section === this.section) return this.#options.scrollToTop()
    this.guard(() => {
      this.section = section
      this.#options.scrollToTop()
    })
  }

  requestClose = () => this.guard(() => this.#options.close())

  confirmDiscard = () => {
    const move = this.pending
    this.#dirty = false
    this.pending = undefined
    move?.run()
  }

  cancelDiscard = () => {
    this.pending = undefined
  }

  guard(run: () => void, loadsAnotherProject = false) {
    if (this.#dirty) this.pending = { run, loadsAnotherProject }
    else run()
  }

  #adoptSelected() {
    const selected = this.#selected()
    if (keyOf(selected) === keyOf(this.project)) return
    this.guard(() => (this.project = selected), selected.workspace !== undefined)
  }

  #selected(): SettingsProject {
    const { workspace, directory } = this.#options.selected()
    return { workspace: $state.snapshot(workspace), directory: directory.trim() }
  }
}
