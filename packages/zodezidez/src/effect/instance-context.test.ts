/*
 * Checks which paths count as inside an instance, and that an instance provided to an asynchronous
 * call outlasts its awaits without showing outside it.
 */
import { expect, it } from "vitest"
import { containsPath, context, type InstanceContext } from "./instance-context.ts"

it.each([
  ["/repo/app/x", "/repo", true],
  ["/repo/lib/x", "/repo", true],
  ["/repository/x", "/repo", false],
  ["/repo/lib/x", "/", false],
])("%s with the worktree %s: %s", (path, worktree, inside) => {
  expect(containsPath(path, { directory: "/repo/app", worktree } as InstanceContext)).toBe(inside)
})

it("has no instance outside a call that provides one", async () => {
  const instance = { directory: "/a" } as InstanceContext
  const later = context.provide(instance, async () => {
    await new Promise((resolve) => setTimeout(resolve, 1))
    return context.use()
  })
  // `later` still waits on its timer here, so this also shows that the provided instance does not
  // leak to the caller.
  expect(() => context.use()).toThrow(
    expect.objectContaining({ name: "instance", message: "No context found for instance" }),
  )
  expect(await later).toBe(instance)
})
