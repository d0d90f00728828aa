// Which run events tell that a project's files, or what Git says of them, may have changed.
import type { ToolBlock } from "../../../bridge/records/chat.ts"
import type { ProjectRunEvent, RunEvent } from "../../../bridge/records/run-event.ts"

/** Every other tool that writes has its changes reported by the server. */
const isEndedCommand = ({ name, status }: ToolBlock) =>
  name === "bash" && (status === "completed" || status === "error")

/** Files are watched in local repositories only. Anywhere else the ends of commands and runs tell enough. */
export function tellsOfDiskChange(event: RunEvent): event is ProjectRunEvent {
  switch (event.type) {
    case "vcs-branch-updated":
    case "project-files-updated":
    // While there was no stream, anything may have happened.
    case "event-stream-connected":
      return true
    case "session-status":
      return event.status === "idle"
    case "message-part":
      return event.block.type === "tool" && isEndedCommand(event.block)
    default:
      return false
  }
}
