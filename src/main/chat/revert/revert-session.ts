// Takes a chat back to one of its messages. All of it is the server's work: the messages, the snapshots, and what only the
// records of the agent's tools tell.
import { relative } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import type { RevertResult } from "../../../bridge/records/chat.ts"
import type { ResolvedWorkspace } from "../../../bridge/records/workspace.ts"
import type { DiagnosticCode } from "../../diagnostics/names.ts"
import { diagnosticPathFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import { readAnswer, readJson, request, type ServerAddress } from "../../server/request.ts"
import { sessionPath } from "../client/answers.ts"
import { getSessionRevertMessageID, hasSessionID } from "../model/chat-info.ts"
import { toServerMessage } from "../model/chat-message.ts"
import { fieldsOf, recordsOf, textOf, textsOf } from "../model/loose.ts"
import { CHANGED_BY_COMMANDS, cancelledText, leftText } from "./not-restored.ts"

export interface RevertInput extends ResolvedWorkspace {
  /**
   * The id goes into a URL path and into the body of the POST. A message the server doesn't have
   * is reported, but the revert is still asked for.
   */
  readonly sessionID: string
  readonly messageID: string
  /**
   * When absent, the id of the message's first text part with both an id and a text is sent
   * instead.
   */
  readonly partID?: string | undefined
}

/** Undefined for a message that the server doesn't have. */
async function findMessage(server: ServerAddress, { sessionID, messageID, directory }: RevertInput) {
  const path = sessionPath(sessionID, `/message/${encodeURIComponent(messageID)}`)
  const response = await request(server, path, { query: { directory } })
  if (response.status !== 404) return toServerMessage(fieldsOf(await readAnswer(response, server)))
  // Nobody reads the body of a 404, and an unread body may keep its connection busy.
  await response.body?.cancel()
  return undefined
}

/**
 * Asks the server for the revert, then builds the result from the session it answers with. An
 * answer without a session id or without the id of the reverted message throws, so a result stands
 * for a revert that the server has confirmed.
 */
export async function revertSession(
  server: ServerAddress,
  input: RevertInput,
  writeDiagnostic: WriteDiagnostic,
): Promise<RevertResult> {
  const { directory, sessionID, messageID } = input
  const report = (code: DiagnosticCode, path = directory, count = 1) => {
    if (process.env.RADAD_DEBUG_REVERT !== "1") return
    writeDiagnostic({ event: "agent", code, directoryFingerprint: diagnosticPathFingerprint(path), count })
  }

  const message = await findMessage(server, input)
  if (!message) report("revert-message-boundary-missing")
  const text = message?.parts.find((part) => part.type === "text" && textOf(part.id) && textOf(part.text))
  report("revert-prepared")

  const response = await request(server, sessionPath(sessionID, "/revert"), {
    method: "POST",
    query: { directory },
    body: { messageID, partID: input.partID ?? textOf(text?.id), records: true },
  })
  // A body can be read once, so the failure is read from a clone and the original stays whole for
  // `readAnswer` below.
  const failure = response.ok ? {} : fieldsOf(await readJson(response.clone(), server))
  // This has to come before `readAnswer`, which knows nothing of the file names in this failure.
  // Other failures pass on to it.
  if (failure._tag === "SessionRevertError") throw new Error(cancelledText(textsOf(failure.files)))
  const session = fieldsOf(await readAnswer(response, server))
  if (!hasSessionID(session)) throw new Error("Сервер вернул некорректно восстановленный чат")
  const revertMessageID = getSessionRevertMessageID(session)
  if (!revertMessageID) throw new Error("Сервер не подтвердил восстановление сообщения")

  const { patches, unrestored } = fieldsOf(session.revert)
  const left = textsOf(unrestored)
  for (const file of left) report("revert-file-skipped-patch-mismatch", file)
  // With patches naming [a, b] and [c], and b left behind, the reported count is 2.
  const restored = recordsOf(patches).flatMap(({ files }) => textsOf(files).filter((file) => !left.includes(file)))
  report("revert-completed", directory, restored.length)
  // In the folder /p, /p/src/a.ts is shown as src/a.ts and /q/b.ts stays whole. The folder itself
  // has an empty relative path, so the general wording takes its place.
  const names = left.map((file) =>
    contains(directory, file) ? relative(directory, file) || CHANGED_BY_COMMANDS : file,
  )
  // Without names the spread adds nothing, and the result has no `warning` key.
  return { revertMessageID, ...(names.length > 0 && { warning: leftText(names) }) }
}
