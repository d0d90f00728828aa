// Requests that start and stop the agent's work in a chat.
import type { ModelRef, PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import { diagnosticDirectoryFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerAddress } from "../../server/request.ts"
import { stagedDocumentInstructions } from "../model/staged-documents.ts"
import { requestAcceptance, requestConfirmation, requestFlag, type SessionAddress, sessionPath } from "./answers.ts"

/**
 * Bounds the wait for an answer to an abort. When it runs out, `abortSession` rejects, which says
 * nothing about whether the run has stopped.
 */
const ABORT_REQUEST_TIMEOUT_MS = 5000

export interface Prompt extends ModelRef {
  /**
   * The caller picks the id of the message and sends it along; it isn't read from an answer, as
   * `promptSession` returns none.
   */
  readonly messageID: string
  readonly prompt: string
  readonly attachments: readonly PromptAttachment[]
  readonly stagedDocuments: readonly StagedDocument[]
  readonly reasoningEffort?: string | undefined
  readonly agentID?: string | undefined
  /** The prompt is only stored. */
  readonly noReply: boolean
}

/**
 * The order is fixed: the user's text, the instructions about staged documents, then the files.
 * Empty texts are left out, so an empty prompt with one attachment and no staged documents gives a
 * single file part.
 */
function promptParts({ prompt, attachments, stagedDocuments }: Prompt) {
  const instructions = stagedDocumentInstructions(stagedDocuments)
  // The instructions are a part of their own with `synthetic: true`, which keeps them apart from
  // what the user typed.
  return [
    ...(prompt ? [{ type: "text", text: prompt }] : []),
    ...(instructions ? [{ type: "text", text: instructions, synthetic: true }] : []),
    ...attachments.map(({ dataUrl, mime, name }) => ({ type: "file", url: dataUrl, mime, filename: name })),
  ]
}

/** By its name the server can stop a run whichever of the two requests comes first. */
interface RunAddress extends SessionAddress {
  /** Empty for a run that nobody has named. */
  readonly run: string
}

/**
 * An empty `run` turns into undefined, so that no run is named by an empty string.
 */
const queryOf = ({ directory, run }: RunAddress) => ({ directory, run: run || undefined })

/** Ends when the server has taken the prompt; the run goes on. */
export function promptSession(server: ServerAddress, address: RunAddress, prompt: Prompt) {
  // Two fields travel under other names: `reasoningEffort` as `variant` and `agentID` as `agent`.
  const { messageID, providerID, modelID, reasoningEffort: variant, agentID: agent } = prompt
  // Either true or undefined, never false: an ordinary prompt doesn't mention the field.
  const noReply = prompt.noReply || undefined
  // `requestAcceptance` drops the body of a successful answer unread, and a failed one goes
  // through `readAnswer`. What the agent does later can't be learned from this promise.
  return requestAcceptance(server, sessionPath(address.sessionID, "/prompt_async"), {
    method: "POST",
    query: queryOf(address),
    body: { messageID, model: { providerID, modelID }, variant, agent, noReply, parts: promptParts(prompt) },
  })
}

export const resumeSession = (server: ServerAddress, address: RunAddress) =>
  requestAcceptance(server, sessionPath(address.sessionID, "/resume"), { method: "POST", query: queryOf(address) })

/** Ends only when the compaction has, however long that takes. */
export async function summarizeSession(
  server: ServerAddress,
  { sessionID, directory }: SessionAddress,
  { providerID, modelID }: ModelRef,
) {
  const options = { method: "POST", query: { directory }, body: { providerID, modelID, auto: false } } as const
  const failure = "Сервер не подтвердил оптимизацию контекста"
  // Throws unless the server answers `true`, so a normal return means that the compaction was
  // confirmed.
  await requestConfirmation(server, sessionPath(sessionID, "/summarize"), options, failure)
}

/**
 * True means that the server confirmed the abort, false that it answered something else. A failed
 * request or the timeout rejects instead, so callers have three outcomes to handle.
 */
export async function abortSession(
  server: ServerAddress,
  address: RunAddress,
  writeDiagnostic: WriteDiagnostic,
): Promise<boolean> {
  // The log gets a fingerprint of the folder in place of its path.
  const record = { event: "agent", directoryFingerprint: diagnosticDirectoryFingerprint(address.directory) } as const
  writeDiagnostic({ ...record, code: "abort-sent" })
  const confirmed = await requestFlag(server, sessionPath(address.sessionID, "/abort"), {
    method: "POST",
    query: queryOf(address),
    signal: AbortSignal.timeout(ABORT_REQUEST_TIMEOUT_MS),
  })
  // Written for an answer of false as well. An "abort-sent" with no "abort-completed" after it
  // means that the request failed or ran out of time.
  writeDiagnostic({ ...record, code: "abort-completed" })
  return confirmed
}
