// The failures of the session service as clients get them.
import type * as Session from "@zodezidez/core/session"
import * as Errors from "@zodezidez/protocol/errors"
import { Effect } from "effect"
import { logUnexpected } from "./unexpected.ts"

interface OfSession {
  readonly sessionID: string
}

export const sessionNotFound = ({ sessionID }: OfSession) =>
  Effect.fail(new Errors.SessionNotFoundError({ sessionID, message: `Session not found: ${sessionID}` }))

export const messageNotFound = ({ sessionID, messageID }: OfSession & { readonly messageID: string }) =>
  Effect.fail(new Errors.MessageNotFoundError({ sessionID, messageID, message: `Message not found: ${messageID}` }))

export const conflict = ({ messageID: resource }: Session.PromptConflictError) => {
  const message = `Prompt message ID conflicts with an existing durable record: ${resource}`
  return Effect.fail(new Errors.ConflictError({ message, resource }))
}

export const unavailable = ({ operation }: Session.OperationUnavailableError) => {
  const message =
    operation === "prompt"
      ? "The workspace of the session is not served by this API"
      : `Session ${operation} is not available yet`
  return Effect.fail(new Errors.ServiceUnavailableError({ message, service: `session.${operation}` }))
}

export const unexpected = (line: string, details: object) =>
  Effect.flatMap(logUnexpected(line, details), (answer) => Effect.fail(new Errors.UnknownError(answer)))

export const found = { "Session.NotFoundError": sessionNotFound }

export const decoded = {
  ...found,
  "Session.MessageDecodeError": ({ sessionID, messageID }: Session.MessageDecodeError) =>
    unexpected("failed to decode session message", { sessionID, messageID }),
}
