// Requests that start and stop the agent's work in a chat.
import type { ModelRef, PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import { diagnosticDirectoryFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerAddress } from "../../server/request.ts"
import { stagedDocumentInstructions } from "../model/staged-documents.ts"
import { requestAcceptance, requestConfirmation, requestFlag, type SessionAddress, sessionPath } from "./answers.ts"

const ABORT_REQUEST_TIMEOUT_MS = 5000

export interface Prompt extends ModelRef {
  readonly messageID: string
  readonly prompt: string
  readonly attachments: readonly PromptAttachment[]
  readonly stagedDocuments: readonly StagedDocument[]
  readonly reasoningEffort?: string | undefined
  readonly agentID?: string | undefined
}

function promptParts({ prompt, attachments, stagedDocuments }: Prompt) {
  const instructions = stagedDocumentInstructions(stagedDocuments)
  return [
    ...(prompt ? [{ type: "text", text: prompt }] : []),
    ...(instructions ? [{ type: "text", text: instructions, synthetic: true }] : []),
    ...attachments.map(({ dataUrl, mime, name }) => ({ type: "file", url: dataUrl, mime, filename: name })),
  ]
}

/** Ends when the server has taken the prompt; the run goes on. */
export function promptSession(server: ServerAddress, { sessionID, directory }: SessionAddress, prompt: Prompt) {
  const { messageID, providerID, modelID, reasoningEffort: variant, agentID: agent } = prompt
  return requestAcceptance(server, sessionPath(sessionID, "/prompt_async"), {
    method: "POST",
    query: { directory },
    body: { messageID, model: { providerID, modelID }, variant, agent, parts: promptParts(prompt) },
  })
}

export const resumeSession = (server: ServerAddress, { sessionID, directory }: SessionAddress) =>
  requestAcceptance(server, sessionPath(sessionID, "/resume"), { method: "POST", query: { directory } })

/** Ends only when the compaction has, however long that takes. */
export async function summarizeSession(
  server: ServerAddress,
  { sessionID, directory }: SessionAddress,
  { providerID, modelID }: ModelRef,
) {
  const options = { method: "POST", query: { directory }, body: { providerID, modelID, auto: false } } as const
  const failure = "Сервер не подтвердил оптимизацию контекста"
  await requestConfirmation(server, sessionPath(sessionID, "/summarize"), options, failure)
}

export async function abortSession(
  server: ServerAddress,
  { sessionID, directory }: SessionAddress,
  writeDiagnostic: WriteDiagnostic,
): Promise<boolean> {
  const record = { event: "agent", directoryFingerprint: diagnosticDirectoryFingerprint(directory) } as const
  writeDiagnostic({ ...record, code: "abort-sent" })
  const confirmed = await requestFlag(server, sessionPath(sessionID, "/abort"), {
    method: "POST",
    query: { directory },
    signal: AbortSignal.timeout(ABORT_REQUEST_TIMEOUT_MS),
  })
  writeDiagnostic({ ...record, code: "abort-completed" })
  return confirmed
}
