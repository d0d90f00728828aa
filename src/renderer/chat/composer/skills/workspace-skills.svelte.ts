/** The skills of a workspace, kept current while the component that asked for them lives. */
import { sameWorkspace, type WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { Latest } from "../../../state/latest.ts"
import { stableWorkspace } from "../stable-workspace.svelte.ts"
import type { Skill } from "./skill-suggestions.svelte.ts"

const isChosen = (workspace: WorkspaceTarget) =>
  (workspace.kind === "local" ? workspace.directory : workspace.workspaceID).trim() !== ""

export function workspaceSkills(readWorkspace: () => WorkspaceTarget | undefined) {
  const project = stableWorkspace(readWorkspace)
  const latest = new Latest()
  let skills = $state.raw<readonly Skill[]>([])

  async function load(workspace: WorkspaceTarget | undefined) {
    const isCurrent = latest.begin()
    let loaded: readonly Skill[] = []
    try {
      if (workspace && isChosen(workspace)) loaded = await desktopApi.listSkills(workspace)
    } catch {
      // Skills are a convenience here: without them the menu just does not open.
    }
    if (isCurrent()) skills = loaded
  }

  $effect(() => {
    const workspace = project()
    void load(workspace)
    if (!workspace) return
    return desktopApi.onSkillsChanged((notice) => {
      if (notice.scope === "global" || sameWorkspace(notice.workspace, workspace)) void load(workspace)
    })
  })

  return () => skills
}
