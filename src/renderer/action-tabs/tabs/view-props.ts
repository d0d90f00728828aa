// What the panel hands to the views that it loads on demand: the files tab and the Git changes tab.
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { ActionTabsPanelProps, ProjectActions } from "../../chat/screen/panel-props.ts"
import type { RouteFileOptions } from "./open-tabs.ts"
import type { FilesTab, TabPlace } from "./tab.ts"

/** The panel's own inputs, handed on as they are. */
type FromPanel<Name extends keyof ActionTabsPanelProps> = { [Key in Name]?: ActionTabsPanelProps[Key] | undefined }

interface ProjectViewProps extends TabPlace, FromPanel<keyof ProjectActions | "projects" | "addSshProject"> {
  /** Asks the panel to show that project in this tab. */
  selectProject?: (project: WorkspaceTarget) => void
}

export interface FilesTabProps extends ProjectViewProps, FromPanel<"addFileContext"> {
  tabID: string
  initialPath?: string | undefined
  treeVisible?: boolean
  openFolders?: readonly string[] | undefined
  pinned?: boolean
  update?: (patch: Partial<Omit<FilesTab, "id" | "kind">>) => void
  openFile?: (workspace: WorkspaceTarget, directory: string, path: string, options?: RouteFileOptions) => void
  /** Tells whether the tab has unsaved edits, so that the panel asks before closing it. */
  onDirtyChange?: (dirty: boolean) => void
}

export interface GitChangesTabProps
  extends ProjectViewProps,
    FromPanel<"createGitWorktree" | "resetGitWorktree" | "removeGitWorktree">,
    FromPanel<"addFileContext" | "explainFileContext"> {
  /** An agent works in the project. */
  gitDisabled?: boolean | undefined
  /** Retargets this very tab, if it still exists, and selects the worktree in the app. */
  selectGitWorktree?: (worktree: TabPlace) => void
}
