// Each project has cookies, cache and site data of its own, which last across restarts.
import { type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"

const PREFIX = "persist:durev-odirazi-"

export async function browserPartition(workspace: WorkspaceTarget | undefined) {
  if (!workspace) return `${PREFIX}default`
  const key = workspaceKey(workspace).replaceAll("\\", "/").toLocaleLowerCase()
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(key))
  return PREFIX + Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("")
}
