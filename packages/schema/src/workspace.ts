// Workspaces: other places than a project's own directory in which its sessions run.
export * as Event from "./workspace-event.ts"
export { WorkspaceID as ID } from "./workspace-id.ts"
