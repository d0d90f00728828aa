// What the settings page hands to its sections. It re-creates a section when the project changes, so `workspace` and
// `directory` hold for a section's whole life.
import type { WorkspaceTarget } from "../../bridge/records/workspace.ts"

export interface ProjectSectionProps {
  /** Absent while no project is selected. */
  workspace?: WorkspaceTarget
  directory?: string
}

/** Of a section whose unsaved changes the page guards; see `reportDirty`. */
export interface GuardedSectionProps extends ProjectSectionProps {
  onDirtyChange?: (dirty: boolean) => void
}

export interface ModesSectionProps extends GuardedSectionProps {
  /** Has the chat reload its agents. */
  changed?: () => unknown
}

export interface SkillsSectionProps extends GuardedSectionProps {
  /** Hands a skill to the composer and closes the screen. */
  useSkill?: (name: string) => void
}
