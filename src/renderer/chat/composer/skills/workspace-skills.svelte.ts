/** The skills of a workspace, kept current while the component that asked for them lives. */
import {
  isUsableWorkspace,
  sameWorkspace,
  type WorkspaceTarget,
  workspaceKey,
} from "../../../../bridge/records/workspace.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { Latest } from "../../../state/latest.ts"
import { whenChanged } from "../../../state/when-changed.svelte.ts"
import type { Skill } from "./skill-suggestions.svelte.ts"

export function workspaceSkills(readWorkspace: () => WorkspaceTarget | undefined) {
  const latest = new Latest()
  let skills = $state.raw<readonly Skill[]>([])

  async function load(workspace: WorkspaceTarget | undefined) {
    const isCurrent = latest.begin()
    let loaded: readonly Skill[] = []
    try {
      if (workspace) loaded = await desktopApi.listSkills(workspace)
    } catch {
      // Skills are a convenience here: without them the menu just does not open.
    }
    if (isCurrent()) skills = loaded
  }

  const project = $derived.by(() => {
    const workspace = readWorkspace()
    return workspace && isUsableWorkspace(workspace) ? workspace : undefined
  })
  whenChanged(
    // Opening another chat of a project gives a new object for the same workspace.
    () => project && workspaceKey(project),
    () => {
      const workspace = project
      void load(workspace)
      if (!workspace) return
      return desktopApi.onSkillsChanged((notice) => {
        if (notice.scope === "global" || sameWorkspace(notice.workspace, workspace)) void load(workspace)
      })
    },
  )

  return () => skills
}
