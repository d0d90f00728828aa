// The event streams of projects, counted by holder: the host sees one subscribe and one unsubscribe for a project,
// however many parts of the page follow it.
import { type WorkspaceTarget, workspaceKey } from "../../bridge/records/workspace.ts"
import { desktopApi } from "./desktop-api.ts"

interface Subscription {
  readonly workspace: WorkspaceTarget
  owners: number
  subscribed: boolean
  /** The tail of this project's bridge calls, which must not overlap. */
  queue: Promise<unknown>
}

const subscriptions = new Map<string, Subscription>()

/** Resolves to the function that gives the stream up again. After a failure nothing is held. */
export async function subscribeWorkspaceEvents(workspace: WorkspaceTarget): Promise<() => void> {
  const key = workspaceKey(workspace)
  const entry = subscriptions.get(key) ?? { workspace, owners: 0, subscribed: false, queue: Promise.resolve() }
  subscriptions.set(key, entry)
  entry.owners++

  let released = false
  const release = () => {
    if (released) return
    released = true
    entry.owners--
    void enqueueSync(entry)
  }
  try {
    await enqueueSync(entry)
  } catch (error) {
    release()
    throw error
  }
  return release
}

/** For a new agent server: the host closed every stream with the old one. */
export function resubscribeAllWorkspaces() {
  for (const entry of subscriptions.values()) {
    // In the queue, or a subscribe still on its way to the old server would mark the stream open afterwards.
    entry.queue = entry.queue.then(() => {
      entry.subscribed = false
    })
    void enqueueSync(entry)
  }
}

function enqueueSync(entry: Subscription) {
  const step = entry.queue.then(() => sync(entry))
  // Only a new holder needs to hear of a failure; the next step tries again.
  entry.queue = step.catch(() => undefined)
  return step
}

async function sync(entry: Subscription) {
  if (entry.owners > 0 && !entry.subscribed) {
    await desktopApi.subscribeEvents(entry.workspace)
    entry.subscribed = true
  }
  if (entry.owners === 0 && entry.subscribed) {
    await desktopApi.unsubscribeEvents(entry.workspace)
    entry.subscribed = false
  }
  const key = workspaceKey(entry.workspace)
  if (entry.owners === 0 && subscriptions.get(key) === entry) subscriptions.delete(key)
}
