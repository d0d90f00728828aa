// Which project the user is in. The current workspace may be a Git worktree of the selected project.
import { sameWorkspace, toBridgeWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { Overview } from "./overview.svelte.ts"
import { noWorkspace } from "./projects.ts"

export class Selection {
  /** Where the chat area works. */
  workspace = $state.raw(noWorkspace)
  /** What the sidebar highlights. */
  project = $state.raw(noWorkspace)
  readonly directory = $derived.by(() => this.#overview.directoryOf(this.workspace))
  readonly #overview: Overview

  constructor(overview: Overview) {
    this.#overview = overview
  }

  isCurrent(workspace: WorkspaceTarget) {
    return sameWorkspace(workspace, this.workspace)
  }

  isSelected(workspace: WorkspaceTarget) {
    return sameWorkspace(workspace, this.project)
  }

  /** An equal target keeps its object: the screens reload what depends on the project whenever it is replaced. */
  set(workspace: WorkspaceTarget, project = workspace) {
    if (!this.isCurrent(workspace)) this.workspace = toBridgeWorkspace(workspace)
    if (!this.isSelected(project)) this.project = toBridgeWorkspace(project)
  }

  followOverview() {
    if (this.#overview.findProject(this.workspace) || !this.#overview.findProject(this.project))
      this.set(this.workspace)
  }
}
