// Tells the host that the user wants to see a project. A host that has refused the sign-in is asked again only then.
import type { WorkspaceTarget } from "../../bridge/records/workspace.ts"
import { desktopApi } from "./desktop-api.ts"

export function openSshProject(workspace: WorkspaceTarget) {
  // What the project is then asked for tells the user of any failure.
  if (workspace.kind === "ssh") desktopApi.openSshWorkspace(workspace.workspaceID).catch(() => undefined)
}
