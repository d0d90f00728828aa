// Has the agent server make a worktree, and waits on its global event stream until the files are there.
import { type CreatedWorktree, createGitWorktree } from "../chat/client/projects.ts"
import { fieldsOf, stringOf } from "../chat/model/loose.ts"
import { EventStreamClosedError, readEventData } from "../chat/relay/event-stream.ts"
import { request, type ServerAddress } from "../server/request.ts"
import { canonicalDirectory } from "../util/canonical-directory.ts"
import { jsonOrNothing } from "../util/json.ts"
import { withTimeLimit } from "../util/time-limit.ts"

const WORKTREE_READY_TIMEOUT_MS = 60_000

interface WorktreeOutcome {
  readonly directory: string
  readonly failure?: string
}

/**
 * Undefined means "not an outcome" and keeps the caller waiting. That covers other event types,
 * frames without a directory or properties, and a failure whose message is missing or blank.
 */
function parseWorktreeOutcome(data: string): WorktreeOutcome | undefined {
  const { directory, payload } = fieldsOf(jsonOrNothing(data))
  const { type, properties } = fieldsOf(payload)
  if (typeof directory !== "string" || typeof properties !== "object" || !properties) return undefined
  if (type === "worktree.ready") return { directory }
  const failure = stringOf(fieldsOf(properties).message)
  return type === "worktree.failed" && failure?.trim() ? { directory, failure } : undefined
}

async function openEvents(server: ServerAddress, signal: AbortSignal) {
  const { ok, status, body } = await request(server, "/global/event", { signal })
  if (!ok) throw new Error(`Не удалось подписаться на события ZodezIdez: ${status}`)
  if (!body) throw new Error("ZodezIdez не открыл поток событий для новой рабочей копии")
  return readEventData(body, signal, WORKTREE_READY_TIMEOUT_MS)
}

/**
 * Expects `directory` in canonical form, because each event's directory is brought to that form
 * before the two are compared. Outcomes of other worktrees arrive on the same stream and are
 * passed over.
 */
async function waitUntilReady(events: AsyncIterable<string>, directory: string) {
  try {
    for await (const data of events) {
      const outcome = parseWorktreeOutcome(data)
      if (!outcome || (await canonicalDirectory(outcome.directory)) !== directory) continue
      if (outcome.failure) throw new Error(outcome.failure)
      return
    }
  } catch (error) {
    // The failure thrown in the loop lands here as well and passes on unchanged. Only the stream's
    // own end gets a message for the user.
    if (!(error instanceof EventStreamClosedError)) throw error
    throw new Error("Поток событий ZodezIdez завершился до подготовки рабочей копии")
  }
}

/**
 * Resolves once the files are there, and rejects with the server's message if it reports a
 * failure.
 */
export async function createGitWorktreeAndWait(
  server: ServerAddress,
  project: { directory: string; name: string },
): Promise<CreatedWorktree> {
  const wait = new AbortController()
  try {
    // Opened first: the outcome may be sent before the request is answered, and then waits in the stream.
    const events = await openEvents(server, wait.signal)
    const created = await createGitWorktree(server, project.directory, project.name)
    // The answer may spell the path differently from the events, for example `/trees/a/` and
    // `/trees/a`. The canonical form also replaces the server's spelling in the result.
    const directory = await canonicalDirectory(created.directory)
    await waitUntilReady(events, directory)
    return { ...created, directory }
  } finally {
    // Ends the subscription however the wait went, also when the creation request itself failed.
    wait.abort()
  }
}

/** Ends the user's wait for a creation, not the creation: filling a large worktree may take longer. */
export const inTime = <Created>(creation: Promise<Created>, timeout = WORKTREE_READY_TIMEOUT_MS) =>
  withTimeLimit(timeout, "Новая рабочая копия Git слишком долго подготавливается", creation)
