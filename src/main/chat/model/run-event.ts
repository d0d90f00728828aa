// Translates one frame of a project's event stream into at most one run event.
import type { ProjectRunEvent } from "../../../bridge/records/run-event.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { jsonOrNothing } from "../../util/json.ts"
import { toChatBlock } from "./chat-block.ts"
import { getSessionRevertMessageID } from "./chat-info.ts"
import { isCompletedMessage, isFailedMessage, isSummary, roleOf } from "./chat-message.ts"
import { permissionRequest, questionRequest } from "./interactions.ts"
import { fieldsOf, flagOf, type Loose, oneOf, present, recordOf, stringOf, textOf } from "./loose.ts"
import { failureOf } from "./notice.ts"

/**
 * `type` may be one that `toRunEvent` does not know; the fields of `properties` are unchecked
 * until a branch reads them.
 */
export interface Frame {
  readonly type: string
  readonly properties: Loose
}

/** Nothing for a text that is not a frame. */
export function parseServerEvent(data: string): Frame | undefined {
  // A value that is not a plain record, such as a list or a number, turns into an empty record and
  // then fails the check below.
  const frame = fieldsOf(jsonOrNothing(data))
  const [type, properties] = [stringOf(frame.type), recordOf(frame.properties)]
  // `properties` has to be there even for types that read nothing from it; an empty record will
  // do.
  return type && properties ? { type, properties } : undefined
}

/**
 * The status is a record and its `type` is what counts: `{ type: "retry", attempt: 2 }` gives
 * "retry".
 */
export const runStatusOf = (status: unknown) => oneOf(fieldsOf(status).type, ["busy", "idle", "retry"])

/**
 * An error may belong to no session. The event then has no `sessionID` key, just as `status` and
 * `kind` are left out when `failureOf` finds none.
 */
function errorEvent(workspace: WorkspaceTarget, sessionID: string | undefined, error: unknown): ProjectRunEvent {
  return present({ type: "error", workspace, sessionID, ...failureOf(error) })
}

/**
 * Sends no content, just who wrote the message and how far it is. `completed` is absent both while
 * the answer runs and after a failure, so its absence does not mean that the answer is still being
 * written.
 */
function messageEvent(workspace: WorkspaceTarget, properties: Loose): ProjectRunEvent | undefined {
  const info = fieldsOf(properties.info)
  const [sessionID, messageID, role] = [stringOf(properties.sessionID), stringOf(info.id), roleOf(info)]
  if (sessionID === undefined || messageID === undefined || !role) return undefined
  const head = { type: "message-role", workspace, sessionID, messageID, role } as const
  const [summary, parentID] = [flagOf(isSummary(info)), textOf(info.parentID)]
  // A failed compaction shows on its own block, not as an error of the chat.
  if (summary && parentID && isFailedMessage(info)) return { ...head, summary, parentID, failed: true }
  // Any other failure is told by "session.error"; the message only repeats it.
  return present({ ...head, agent: textOf(info.agent), summary, parentID, completed: flagOf(isCompletedMessage(info)) })
}

/**
 * Growth of fields other than "text" is dropped. An unknown `partType` does not reject the delta,
 * it is merely left out.
 */
function deltaEvent(workspace: WorkspaceTarget, properties: Loose): ProjectRunEvent | undefined {
  const { sessionID, field, delta } = properties
  if (typeof sessionID !== "string" || field !== "text" || typeof delta !== "string") return undefined
  return present({
    type: "assistant-delta",
    workspace,
    sessionID,
    messageID: stringOf(properties.messageID),
    partID: stringOf(properties.partID),
    partType: oneOf(properties.partType, ["text", "image", "reasoning", "compaction", "tool"]),
    delta,
  })
}

/**
 * The ids are read from the part itself and not from the frame around it. A part that
 * `toChatBlock` turns down, such as blank text, gives no event.
 */
function partEvent(workspace: WorkspaceTarget, part: Loose): ProjectRunEvent | undefined {
  const { sessionID, messageID } = part
  if (typeof sessionID !== "string" || typeof messageID !== "string") return undefined
  const block = toChatBlock(part)
  return block && { type: "message-part", workspace, sessionID, messageID, block }
}

/**
 * Blank ids count as missing, and a branch that needs one then gives no event instead of one that
 * points nowhere. Each branch checks its own needs, because some events are about the whole
 * project and have no session.
 */
export function toRunEvent({ type, properties }: Frame, workspace: WorkspaceTarget): ProjectRunEvent | undefined {
  const [sessionID, requestID] = [textOf(properties.sessionID), textOf(properties.requestID)]
  switch (type) {
    case "message.part.delta":
      return deltaEvent(workspace, properties)
    case "message.part.updated":
      return partEvent(workspace, fieldsOf(properties.part))
    case "message.part.removed": {
      const [messageID, partID] = [textOf(properties.messageID), textOf(properties.partID)]
      if (!sessionID || !messageID || !partID) return undefined
      return { type: "message-part-removed", workspace, sessionID, messageID, partID }
    }
    case "message.updated":
      return messageEvent(workspace, properties)
    case "session.status": {
      const status = runStatusOf(properties.status)
      return sessionID && status ? { type: "session-status", workspace, sessionID, status } : undefined
    }
    // The session is optional here, but a frame without an error says nothing.
    case "session.error":
      return properties.error ? errorEvent(workspace, sessionID, properties.error) : undefined
    case "session.compacted":
      return sessionID ? { type: "session-compacted", workspace, sessionID } : undefined
    case "session.deleted":
      return sessionID ? { type: "session-deleted", workspace, sessionID } : undefined
    // When nothing is reverted the event has no `revertMessageID` key, so a reader has to take its
    // absence as "no revert".
    case "session.updated": {
      const revertMessageID = getSessionRevertMessageID(fieldsOf(properties.info))
      return present({ type: "session-overview-changed", workspace, sessionID, revertMessageID })
    }
    // These name no session in the event, even if the frame does.
    case "session.created":
    case "session.renamed":
    case "session.moved":
      return { type: "session-overview-changed", workspace }
    // The session is taken from the checked request, so the event and its request cannot disagree.
    case "question.asked": {
      const request = questionRequest(properties)
      return request && { type: "question-asked", workspace, sessionID: request.sessionID, request }
    }
    // An answer and a refusal both end the question and give the same event.
    case "question.replied":
    case "question.rejected":
      return sessionID && requestID ? { type: "question-resolved", workspace, sessionID, requestID } : undefined
    case "permission.asked": {
      const request = permissionRequest(properties)
      return request && { type: "permission-asked", workspace, sessionID: request.sessionID, request }
    }
    case "permission.replied":
      return sessionID && requestID ? { type: "permission-resolved", workspace, sessionID, requestID } : undefined
    case "vcs.branch.updated": {
      const branch = stringOf(properties.branch)
      // The comparison holds for a string, an empty one included, and for a missing branch, which
      // gives an event without `branch`. `null` or a number reads as `undefined`, differs from the
      // original value and gives nothing.
      return branch === properties.branch ? present({ type: "vcs-branch-updated", workspace, branch }) : undefined
    }
    case "file.watcher.updated":
      return { type: "project-files-updated", workspace }
    case "server.connected":
      return { type: "event-stream-connected", workspace }
    case "server.instance.disposed":
      return { type: "instance-disposed", workspace }
    default:
      return undefined
  }
}
