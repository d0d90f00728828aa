// Takes a chat back to one of its messages: the server reverts the session and its snapshot, then the host undoes the
// agent's file changes that have survived that.
import type { ResolvedWorkspace } from "../../../bridge/records/workspace.ts"
import { diagnosticPathFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { sessionPath } from "../client/answers.ts"
import { listSessionMessages } from "../client/messages.ts"
import { getSessionRevertMessageID, hasSessionID } from "../model/chat-info.ts"
import type { ServerMessage } from "../model/chat-message.ts"
import { fieldsOf, stringOf, textOf } from "../model/loose.ts"
import { type Report, rollBackFiles } from "./rollback.ts"
import { toolChanges } from "./tool-changes.ts"

export interface RevertInput extends ResolvedWorkspace {
  readonly sessionID: string
  readonly messageID: string
  readonly partID?: string | undefined
}

const firstTextPartID = (message: ServerMessage | undefined) =>
  textOf(message?.parts.find((part) => part.type === "text" && textOf(part.id) && textOf(part.text))?.id)

export async function revertSession(
  server: ServerAddress,
  { workspace, directory, sessionID, messageID, partID }: RevertInput,
  writeDiagnostic: WriteDiagnostic,
): Promise<{ revertMessageID: string }> {
  const report: Report = (code, path, count = 1) => {
    if (process.env.RADAD_DEBUG_REVERT !== "1") return
    writeDiagnostic({ event: "agent", code, directoryFingerprint: diagnosticPathFingerprint(path), count })
  }

  const { items: history } = await listSessionMessages(server, sessionID, { limit: 0 })
  const start = history.findIndex(({ info }) => info.id === messageID)
  if (start < 0) report("revert-message-boundary-missing", directory, history.length)
  const reverted = start < 0 ? [] : history.slice(start)
  const changes = toolChanges(reverted)
  report("revert-prepared", directory, changes.length)

  const body = { messageID, partID: partID ?? firstTextPartID(reverted[0]) }
  const options = { method: "POST", query: { directory }, body } as const
  const session = fieldsOf(await requestJson(server, sessionPath(sessionID, "/revert"), options))
  if (!hasSessionID(session)) throw new Error("Сервер вернул некорректно восстановленный чат")
  const revertMessageID = getSessionRevertMessageID(session)
  if (!revertMessageID) throw new Error("Сервер не подтвердил восстановление сообщения")

  // The files of an SSH project lie on another machine, even when this one has the same path.
  const serverDiff = stringOf(fieldsOf(session.revert).diff) ?? ""
  const count = workspace.kind === "local" ? await rollBackFiles(directory, changes, serverDiff, report) : 0
  report("revert-completed", directory, count)
  return { revertMessageID }
}
