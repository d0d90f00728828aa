// Takes a chat back to one of its messages: the server reverts the session and its snapshot, then the host undoes the
// agent's file changes that have survived that.
import { relative } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import type { RevertResult } from "../../../bridge/records/chat.ts"
import type { ResolvedWorkspace } from "../../../bridge/records/workspace.ts"
import { diagnosticPathFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import { readAnswer, readJson, request, requestJson, type ServerAddress } from "../../server/request.ts"
import { sessionPath } from "../client/answers.ts"
import { listSessionMessages } from "../client/messages.ts"
import { getSessionRevertMessageID, hasSessionID } from "../model/chat-info.ts"
import type { ServerMessage } from "../model/chat-message.ts"
import { fieldsOf, stringOf, textOf, textsOf } from "../model/loose.ts"
import { cancelledText, leftText } from "./not-restored.ts"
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
): Promise<RevertResult> {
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
  const response = await request(server, sessionPath(sessionID, "/revert"), {
    method: "POST",
    query: { directory },
    body,
  })
  const failure = response.ok ? {} : fieldsOf(await readJson(response.clone(), server))
  if (failure._tag === "SessionRevertError") throw new Error(cancelledText(textsOf(failure.files)))
  const session = fieldsOf(await readAnswer(response, server))
  if (!hasSessionID(session)) throw new Error("Сервер вернул некорректно восстановленный чат")
  const revertMessageID = getSessionRevertMessageID(session)
  if (!revertMessageID) throw new Error("Сервер не подтвердил восстановление сообщения")

  const { diff, unrestored } = fieldsOf(session.revert)
  let left = textsOf(unrestored)
  // The files of an SSH project lie on another machine, even when this one has the same path.
  if (workspace.kind === "local") {
    const rollBack = rollBackFiles(directory, changes, stringOf(diff) ?? "", report)
    const { count, complete } = await rollBack.catch(async (error) => {
      await requestJson(server, sessionPath(sessionID, "/unrevert"), { method: "POST", query: { directory } })
      throw error
    })
    left = left.filter((file) => !complete.has(file))
    report("revert-completed", directory, count)
  }
  const names = left.map((file) => (contains(directory, file) ? relative(directory, file) : file))
  return { revertMessageID, ...(names.length > 0 && { warning: leftText(names) }) }
}
