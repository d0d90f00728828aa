// Holds the event streams of a changing set of projects.
import { type WorkspaceTarget, workspaceKey } from "../../../../bridge/records/workspace.ts"
import type { ErrorReporter } from "../../errors.ts"
import { subscribeWorkspaceEvents } from "../../workspace-events.ts"

export class HeldStreams {
  readonly #report: ErrorReporter
  /** Each resolves to its release function, or to nothing when the stream could not be had. */
  readonly #held = new Map<string, Promise<(() => void) | undefined>>()

  constructor(report: ErrorReporter) {
    this.#report = report
  }

  holdOnly(workspaces: readonly WorkspaceTarget[]) {
    const wanted = new Map(workspaces.map((workspace) => [workspaceKey(workspace), workspace]))
    for (const [key, subscription] of this.#held) {
      if (wanted.has(key)) continue
      this.#held.delete(key)
      void subscription.then((release) => release?.())
    }
    for (const [key, workspace] of wanted) if (!this.#held.has(key)) this.#hold(key, workspace)
  }

  #hold(key: string, workspace: WorkspaceTarget) {
    const subscription: Promise<(() => void) | undefined> = subscribeWorkspaceEvents(workspace).catch((error) => {
      if (this.#held.get(key) === subscription) this.#held.delete(key)
      this.#report(error)
      return undefined
    })
    this.#held.set(key, subscription)
  }
}
