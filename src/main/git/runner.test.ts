/*
 * Runs real Git through `runLocalGit` to pin its contract: bytes and paths pass unaltered, an exit
 * code is a result, and only a run that could not start or was ended rejects.
 */
import { repository } from "@zodezidez/core/testing/git-repository"
import { afterEach, expect, it, vi } from "vitest"
import { runLocalGit } from "./runner.ts"

afterEach(() => void vi.unstubAllEnvs())

it("passes bytes both ways, takes paths literally and stays in its own repository", async () => {
  const { path } = repository({ "[id].ts": "", "i.ts": "" })
  vi.stubEnv("GIT_DIR", "/no/such")
  // 0xff and 0xfe never occur in UTF-8, so a detour through a string would change them.
  const input = Buffer.from([0xff, 0, 0xfe])
  const id = (await runLocalGit(path, ["hash-object", "-w", "--stdin"], { input })).stdout.toString().trim()
  expect((await runLocalGit(path, ["show", id])).stdout).toEqual(input)
  // Read as a pattern, the path would match `i.ts` too.
  expect((await runLocalGit(path, ["ls-files", "--", "[id].ts"])).stdout.toString()).toBe("[id].ts\n")
})

it("answers an exit code, and fails only when Git did not run to its end", async () => {
  const { path } = repository({ a: "" })
  expect(await runLocalGit(path, ["rev-parse", "--verify", "nothing"])).toMatchObject({ exitCode: 128 })
  await expect(runLocalGit("/no/such", ["status"])).rejects.toThrow("ENOENT")
  await expect(runLocalGit(path, ["status"], { signal: AbortSignal.abort(new Error("late")) })).rejects.toThrow("late")
})
