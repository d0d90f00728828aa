// What happens to workspaces, for those who are connected right now.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"
import { WorkspaceID } from "./workspace-id.ts"

/**
 * Kept as plain fields because two schemas are built from them: the annotated struct and the
 * payload of the status event. A field or status changed here changes both, so the record and the
 * event that carries it cannot drift apart.
 */
const connection = {
  workspaceID: WorkspaceID,
  status: Schema.Literals(["connected", "connecting", "disconnected", "error"]),
}

export const ConnectionStatus = Schema.Struct(connection).annotate({ identifier: "WorkspaceEvent.ConnectionStatus" })
export type ConnectionStatus = typeof ConnectionStatus.Type

export const Ready = define({ type: "workspace.ready", schema: { name: Schema.String } })
export const Failed = define({ type: "workspace.failed", schema: { message: Schema.String } })
export const Status = define({ type: "workspace.status", schema: connection })

export const Definitions = inventory(Ready, Failed, Status)
