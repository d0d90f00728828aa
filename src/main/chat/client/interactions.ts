// Requests about the questions and permission requests that wait for the user.
import type { PermissionReply } from "../../../bridge/records/chat.ts"
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { ServerAddress } from "../../server/request.ts"
import { type InteractionKind, permissionRequest, questionRequest } from "../model/interactions.ts"
import { type Loose, present, textOf } from "../model/loose.ts"
import { requestFlag, requestList } from "./answers.ts"

export interface RequestAddress {
  readonly directory: string
  readonly requestID: string
}

/**
 * One list answer split by whether the page can show each item. What lands in `invalid` stays in
 * its raw form, so that `refuseInvalidRequest` can still look for an id and a session in it.
 */
export interface Pending<Request> {
  readonly requests: Request[]
  /** What the page can't show. The run waits for these as well. */
  readonly invalid: Loose[]
}

function sortOut<Request extends { id: string }>(
  items: readonly Loose[],
  read: (item: Loose) => Request | undefined,
): Pending<Request> {
  // Keyed by id, so a request listed twice is shown once: the later copy replaces the earlier one
  // but keeps its place. Items with ids a, b, a give two requests, the second a first and then b.
  const requests = new Map<string, Request>()
  const invalid: Loose[] = []
  for (const item of items) {
    const request = read(item)
    if (request) requests.set(request.id, request)
    else invalid.push(item)
  }
  return { requests: [...requests.values()], invalid }
}

export async function listPendingQuestions(server: ServerAddress, directory: string) {
  const failure = "Сервер вернул некорректный список вопросов"
  // An answer that is no list throws `failure`, while a single unreadable item only moves to
  // `invalid` and the rest still get through.
  return sortOut(await requestList(server, "/question", { query: { directory } }, failure), questionRequest)
}

export async function listPendingPermissions(server: ServerAddress, directory: string) {
  const failure = "Сервер вернул некорректный список разрешений"
  return sortOut(await requestList(server, "/permission", { query: { directory } }, failure), permissionRequest)
}

/**
 * Both kinds share one URL shape, with the kind as its first segment. The id is encoded so that a
 * slash in it can't change the path. The result is true only when the server answers exactly
 * `true`; another successful answer gives false and doesn't throw.
 */
const answer = (server: ServerAddress, kind: InteractionKind, to: RequestAddress, verb: string, body?: unknown) =>
  requestFlag(server, `/${kind}/${encodeURIComponent(to.requestID)}/${verb}`, {
    method: "POST",
    query: { directory: to.directory },
    body,
  })

export const replyToQuestion = (server: ServerAddress, to: RequestAddress, answers: readonly (readonly string[])[]) =>
  answer(server, "question", to, "reply", { answers })

export const rejectQuestion = (server: ServerAddress, to: RequestAddress) => answer(server, "question", to, "reject")

/**
 * The reply is the whole body here, whereas the answers to a question are wrapped in an object.
 */
export const replyToPermission = (server: ServerAddress, to: RequestAddress, reply: PermissionReply) =>
  answer(server, "permission", to, "reply", reply)

/** Rejects a request that can't be shown, or its run would wait for ever. Answers the event that tells the user. */
export function refuseInvalidRequest(
  server: ServerAddress,
  { workspace, directory }: { workspace: WorkspaceTarget; directory: string },
  kind: InteractionKind,
  request: Loose,
): RunEventOf<"error"> {
  // Without an id there is no address to send a rejection to, so the user only gets the error
  // event.
  const requestID = textOf(request.id)
  if (requestID) {
    const to = { directory, requestID }
    const rejection =
      kind === "question" ? rejectQuestion(server, to) : replyToPermission(server, to, { reply: "reject" })
    // The rejection isn't awaited: the event goes back at once, whatever the server does. The
    // handler has to stay, because nobody else holds this promise and a failed request would
    // become an unhandled rejection.
    rejection.catch(() => console.error("Не удалось отклонить запрос агента"))
  }
  const message = "Агент отправил запрос, который не удалось показать"
  return present({ type: "error", workspace, sessionID: textOf(request.sessionID), message })
}
