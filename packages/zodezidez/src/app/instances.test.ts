/*
 * Checks the life of project instances and the context that `AppRuntime` hands to a run. A
 * listener on the global bus notes the directory of each instance that is disposed, and the tests
 * share that list. The last test ends the runtime that the others use, so it has to stay last.
 */
import { Effect } from "effect"
import { afterAll, expect, it } from "vitest"
import { type Frame, GlobalBus } from "../bus/global.ts"
import * as InstanceContext from "../effect/instance-context.ts"
import { InstanceRef, WorkspaceRef } from "../effect/instance-ref.ts"
import { WorkspaceContext } from "../effect/workspace-context.ts"
import { folder } from "../testing/folder.ts"
import { bootstrap, load } from "./instances.ts"
import { AppRuntime } from "./runtime.ts"

const disposed: Array<string | undefined> = []
const listener = ({ directory, payload }: Frame) => {
  if ((payload as { readonly type: string }).type === "server.instance.disposed") disposed.push(directory)
}
GlobalBus.on("event", listener)
afterAll(() => GlobalBus.off("event", listener))

it("runs a function inside an instance, which ends with it, also when it fails", async () => {
  const directory = folder()
  const seen = await bootstrap(directory, async () => InstanceContext.context.use().directory)
  // `splice(0)` returns the noted directories and empties the list, so the next check sees only
  // its own.
  expect([seen, disposed.splice(0)]).toEqual([directory, [directory]])
  const failure = bootstrap(directory, () => Promise.reject(new Error("broken")))
  await expect(failure).rejects.toThrow("broken")
  expect(disposed.splice(0)).toEqual([directory])
  expect(() => InstanceContext.context.use()).toThrow("No context found for instance")
})

// First without any context, where both references are undefined, then inside a workspace, where
// only that one is set.
it("a run goes on with the caller's instance and workspace", async () => {
  const references = Effect.all([InstanceRef, WorkspaceRef])
  expect(await AppRuntime.runPromise(references)).toEqual([undefined, undefined])
  const workspaceID = "wrk_1" as never
  const run = () => AppRuntime.runPromise(references)
  expect(await WorkspaceContext.provide({ workspaceID, fn: run })).toEqual([undefined, workspaceID])
})

// Nothing disposes this instance by itself, so its directory can only come from ending the
// runtime. The comparison counts on the earlier tests having left the list empty.
it("ends every instance with the services", async () => {
  const { directory } = await load({ directory: folder() })
  await AppRuntime.dispose()
  expect(disposed).toEqual([directory])
})
