// The workspace that ordinary asynchronous code works for. Tasks of the services carry it in `WorkspaceRef`.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import * as LocalContext from "../util/local-context.ts"

const context = LocalContext.create<{ readonly workspaceID: WorkspaceID }>("instance")

export const WorkspaceContext = {
  provide: async <R>(input: { readonly workspaceID: WorkspaceID; readonly fn: () => R }): Promise<Awaited<R>> =>
    await context.provide({ workspaceID: input.workspaceID }, input.fn),
  restore: <R>(workspaceID: WorkspaceID, fn: () => R): R => context.provide({ workspaceID }, fn),
  get workspaceID(): WorkspaceID | undefined {
    try {
      return context.use().workspaceID
    } catch (error) {
      if (error instanceof LocalContext.NotFound) return undefined
      throw error
    }
  },
}
