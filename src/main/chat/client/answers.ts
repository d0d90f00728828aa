// The shapes of answer that recur among the requests of the agent server. `failure` is what the user reads when a
// successful answer has another shape.
import { type RequestOptions, readAnswer, request, requestJson, type ServerAddress } from "../../server/request.ts"
import { type Loose, recordsOf } from "../model/loose.ts"

export const sessionPath = (sessionID: string, rest = "") => `/session/${encodeURIComponent(sessionID)}${rest}`

/** A chat, with the project's folder as its server knows it. */
export interface SessionAddress {
  readonly sessionID: string
  readonly directory: string
}

export function asList(answer: unknown, failure: string): Loose[] {
  if (!Array.isArray(answer)) throw new Error(failure)
  return recordsOf(answer)
}

export async function requestPage(server: ServerAddress, path: string, options: RequestOptions, failure: string) {
  const response = await request(server, path, options)
  const items = asList(await readAnswer(response, server), failure)
  return { items, nextCursor: response.headers.get("x-next-cursor") || undefined }
}

export const requestList = async (server: ServerAddress, path: string, options: RequestOptions, failure: string) =>
  asList(await requestJson(server, path, options), failure)

export const requestFlag = async (server: ServerAddress, path: string, options: RequestOptions) =>
  (await requestJson(server, path, options)) === true

export async function requestConfirmation(
  server: ServerAddress,
  path: string,
  options: RequestOptions,
  failure: string,
): Promise<true> {
  if (await requestFlag(server, path, options)) return true
  throw new Error(failure)
}

/** For a request whose success has no body. */
export async function requestAcceptance(server: ServerAddress, path: string, options: RequestOptions) {
  const response = await request(server, path, options)
  await (response.ok ? response.body?.cancel() : readAnswer(response, server))
}
