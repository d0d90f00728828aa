// The modes of a project, as all composers of the window show them: what the agent may do there without asking, and the
// agents that there are. One record for each project, which asks the host again when something may have changed.

import { on } from "svelte/events"
import { createSubscriber } from "svelte/reactivity"
import {
  sameWorkspace,
  toBridgeWorkspace,
  type WorkspaceTarget,
  workspaceKey,
} from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../desktop-api.ts"
import { runEventFanout } from "../run-event-fanout.ts"
import { onEachChange } from "../when-changed.svelte.ts"
import { ProjectApproval } from "./approval.svelte.ts"
import { projectOnDisk } from "./project-on-disk.ts"
import { SharedAnswer } from "./shared-answer.ts"

class ProjectModes {
  readonly #workspace: WorkspaceTarget
  readonly approval: ProjectApproval
  readonly agents: SharedAnswer<Awaited<ReturnType<typeof desktopApi.listAgents>>>

  constructor(workspace: WorkspaceTarget) {
    this.#workspace = toBridgeWorkspace(workspace)
    const follow = createSubscriber(() => this.#listen())
    this.approval = new ProjectApproval(this.#workspace, follow)
    this.agents = new SharedAnswer(() => desktopApi.listAgents(this.#workspace), follow)
  }

  #listen() {
    const { approval, agents } = this
    const stops = [
      runEventFanout((event) => {
        // Another project may lie in the same folder.
        if (event.type === "approval-mode-changed") void approval.refresh()
        if (event.type === "server" || !sameWorkspace(event.workspace, this.#workspace)) return
        const mayHaveWritten = event.type === "session-status" && event.status === "idle"
        // Each saved setting ends the stream, as the server then reads its files anew.
        const hasReadFiles = event.type === "event-stream-connected"
        if (mayHaveWritten || hasReadFiles) void approval.refresh()
        if (hasReadFiles) void agents.refresh()
      }),
      on(window, "focus", approval.refresh),
      // Settings that can't be read may be mended at any time.
      onEachChange(
        () => projectOnDisk(this.#workspace).revision,
        () => {
          for (const answer of [approval, agents]) if (answer.error) void answer.refresh()
        },
      ),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }
}

const records = new Map<string, ProjectModes>()

/** Read in a component or an effect, the record stays up to date for as long as that lives. */
export function projectModes(workspace: WorkspaceTarget): ProjectModes {
  const key = workspaceKey(workspace)
  const record = records.get(key) ?? new ProjectModes(workspace)
  records.set(key, record)
  return record
}
