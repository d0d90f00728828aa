/*
 * Checks, with a mocked package lookup and a fake clock, that a slow install holds up a search for
 * ten seconds at most, and that a later search picks the program up.
 */
import * as Npm from "@zodezidez/core/npm"
import { eventually } from "@zodezidez/core/testing/eventually"
import { afterEach, expect, it, vi } from "vitest"
import { folder } from "../testing/folder.ts"
import { catalogue } from "./formatter.ts"

vi.mock("@zodezidez/core/npm", () => ({ which: vi.fn() }))
afterEach(() => vi.useRealTimers())

it("waits for the install of a formatter once, and only for a while", async () => {
  // The clock must also follow real time: the second search sets a timer of its own, which nothing
  // here advances by hand.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const installed = Promise.withResolvers<string>()
  vi.mocked(Npm.which).mockReturnValue(installed.promise)
  const directory = folder({ "package.json": '{ "devDependencies": { "prettier": "3" } }' })
  const prettier = catalogue.find(({ name }) => name === "prettier")!
  const search = () => prettier.enabled({ directory, worktree: directory, experimentalOxfmt: false })

  const first = search()
  await eventually(() => expect(Npm.which).toHaveBeenCalledOnce())
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await first).toBe(false)
  expect(await search()).toBe(false)
  // The second search joined the pending install.
  expect(Npm.which).toHaveBeenCalledOnce()

  installed.resolve("/cache/prettier")
  expect(await search()).toEqual(["/cache/prettier", "--write", "$FILE"])
})
