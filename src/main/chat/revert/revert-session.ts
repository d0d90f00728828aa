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
import { fieldsOf, type Loose, recordOf, stringOf, textOf, textsOf } from "../model/loose.ts"
import { CHANGED_BY_COMMANDS, cancelledText, leftText } from "./not-restored.ts"
import { type Report, rollBackFiles } from "./rollback.ts"
import { toolChanges } from "./tool-changes.ts"

export interface RevertInput extends ResolvedWorkspace {
  readonly sessionID: string
  readonly messageID: string
  readonly partID?: string | undefined
}

const firstTextPartID = (message: ServerMessage | undefined) =>
  textOf(message?.parts.find((part) => part.type === "text" && textOf(part.id) && textOf(part.text))?.id)

/** The messages and parts that come before the point of an earlier revert. The others are undone already. */
function upTo(messages: readonly ServerMessage[], { messageID, partID }: Loose): readonly ServerMessage[] {
  const end = messages.findIndex(({ info }) => info.id === messageID)
  const cut = messages[end]
  if (!cut) return []
  const parts = cut.parts.slice(0, Math.max(0, partID ? cut.parts.findIndex(({ id }) => id === partID) : 0))
  return [...messages.slice(0, end), { ...cut, parts }]
}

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
  report("revert-prepared", directory, toolChanges(reverted).length)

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

  const { diff, unrestored, previous } = fieldsOf(session.revert)
  const standing = recordOf(previous)
  let left = textsOf(unrestored)
  // The files of an SSH project lie on another machine, even when this one has the same path.
  if (workspace.kind === "local") {
    const changes = toolChanges(standing ? upTo(reverted, standing) : reverted)
    const rollBack = rollBackFiles(directory, changes, stringOf(diff) ?? "", report)
    const { count, complete } = await rollBack.catch(async (error) => {
      // The server finds the files of the earlier revert as they were.
      const back = standing && { messageID: standing.messageID, partID: standing.partID }
      await requestJson(server, sessionPath(sessionID, back ? "/revert" : "/unrevert"), {
        method: "POST",
        query: { directory },
        body: back,
      })
      throw error
    })
    left = left.filter((file) => !complete.has(file))
    report("revert-completed", directory, count)
  }
  const names = left.map((file) =>
    contains(directory, file) ? relative(directory, file) || CHANGED_BY_COMMANDS : file,
  )
  return { revertMessageID, ...(names.length > 0 && { warning: leftText(names) }) }
}
