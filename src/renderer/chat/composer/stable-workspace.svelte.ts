/** Opening another chat of a project gives a new object for the same workspace, which is no reason to load anything. */
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"

/** Follows `read`, but changes only when it names another workspace. */
export function stableWorkspace(read: () => WorkspaceTarget | undefined) {
  let last: WorkspaceTarget | undefined
  const current = $derived.by(() => {
    const next = read()
    if (!next || !last || !sameWorkspace(next, last)) last = next
    return last
  })
  return () => current
}
