/*
 * Runs the SSH service's Git against real repositories through a test host, and is skipped where
 * no sshd is found. Answers over SSH are compared with those of the local implementation, and
 * failures with the exact words a user would see. The tests share one host and, but for one, one
 * service; each makes its own repository and adds it as a workspace. The test of commit hooks
 * stops its service, so it needs one of its own.
 */
import { existsSync, rmSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { localGit } from "../git/local-git.ts"
import { emptyReview } from "../git/review.ts"
import { testService } from "./testing/service.ts"
import { hasSshd, NO_SSHD, startTestHost, type TestHost } from "./testing/test-host.ts"

const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, "utf16le")

describe.skipIf(!hasSshd)(`Git on a host (${NO_SSHD})`, () => {
  const service = testService()
  let host: TestHost
  beforeAll(async () => {
    host = await startTestHost()
  })
  // The host is still undefined when its start has failed.
  afterAll(() => host?.close())

  const gitAt = async (directory: string) => (await service.git(await service.add(host.fields(directory))))!

  it("answers as it does on this machine", async () => {
    const repo = repository({ "sub/a*": "one\n", "sub/ab": "one\n" })
    // A setting of the user that changes how diffs look, so that the comparison below also covers
    // it. The remote side is opened in "sub" and the local one at the root, yet both have to
    // answer alike.
    repo.git("config", "diff.noprefix", "true")
    repo.write({ "sub/a*": "two\n", "sub/ab": "two\n", новый: utf16("текст") })
    const [remote, local] = [await gitAt(join(repo.path, "sub")), localGit(repo.path)]
    // Read as a pattern, "sub/a*" would match the changed "sub/ab" as well. Just the file with
    // that literal name may be staged.
    await remote.change({ action: "stage", path: "sub/a*" })
    expect(repo.git("diff", "--cached", "--name-only")).toBe("sub/a*")

    const answers = (git: typeof local) =>
      Promise.all([
        git.review(),
        git.branches(),
        git.remote(),
        git.reviewFileDiff({ path: "sub/a*", section: "staged" }),
        git.reviewFilePreview({ path: "новый", section: "changes" }),
        git.commitFileDiff({ commitID: repo.git("rev-parse", "HEAD"), path: "sub/ab" }),
      ])
    expect(await answers(remote)).toEqual(await answers(local))
  })

  it("has nothing to show outside a repository", async () => {
    const git = await gitAt(temporaryFolder())
    const answers = [await git.review(), await git.branches(), await git.remote()]
    expect(answers).toEqual([emptyReview(), undefined, { isRepository: false }])
  })

  it("previews no file that is too large or lies outside", async () => {
    const repo = repository()
    repo.write({ large: Buffer.alloc(11 * 1024 * 1024) })
    // The link resolves to a file outside the repository, so the host's script ends with 1 and not
    // with the code for size, which leads to the other message.
    symlinkSync(join(temporaryFolder({ secret: utf16("тайна") }), "secret"), join(repo.path, "link"))
    const git = await gitAt(repo.path)
    const preview = (path: string) => git.reviewFilePreview({ path, section: "changes" })
    expect(await preview("large")).toMatchObject({ message: "Файл слишком большой для предпросмотра" })
    expect(await preview("link")).toMatchObject({ message: "Не удалось прочитать версию файла" })
  })

  it("fails in Git's own words, or else in ours", async () => {
    const repo = repository({ a: "", deploy: "" })
    // The tracked file gives way to a folder with an untracked file in it. Restoring "deploy"
    // would cost that file, so it is refused until "deploy/run.sh" has been discarded by itself.
    rmSync(join(repo.path, "deploy"))
    repo.write({ "deploy/run.sh": "work" })
    const git = await gitAt(repo.path)
    await expect(git.change({ action: "discard", path: "deploy" })).rejects.toThrow("на месте файла лежит другой")
    await git.change({ action: "discard", path: "deploy/run.sh", untracked: true })
    await git.change({ action: "discard", path: "deploy" })
    expect(repo.git("status", "--short")).toBe("")
    await expect(git.change({ action: "stage", path: "missing" })).rejects.toThrow(/^fatal: pathspec/)
    // Git reports on stdout that there is nothing to commit, and `failureMessage` passes on stderr
    // alone, so the app's own sentence is what remains.
    await expect(git.commit("nothing")).rejects.toThrow(/^Не удалось создать Git-коммит$/)
    const branch = repo.git("branch", "--show-current")
    const commit = () => git.commit("x", { branch: "other", staged: "" })
    for (const act of [commit, () => git.pull("other"), () => git.push("other")]) {
      await expect(act()).rejects.toThrow(`в проекте теперь ветка «${branch}», а не «other»`)
    }
    // Well formed as an ID, but no commit has it.
    await expect(git.commitFileDiff({ commitID: "1".repeat(40), path: "a" })).rejects.toThrow(/^fatal: /)
    expect(await git.checkRemote()).toMatchObject({ message: expect.stringContaining("на SSH-сервере") })
  })

  it("gives a commit's hooks minutes, reads meanwhile, and ends them with the app or their project", async () => {
    const repo = repository({ a: "" })
    // The number is written under another name and then moved, so `pid` is complete as soon as it
    // exists. The hook then holds the commit up until `done` appears.
    const hook = "#!/bin/sh\necho $$ > new; mv new pid\nuntil test -e done; do sleep 0.1; done\n"
    // Leaves a process behind that outlives the commit by minutes. The commit has to finish
    // without waiting for it and without ending it.
    const leaving = "#!/bin/sh\nsleep 600 &\necho $! > left\n"
    writeFiles(repo.path, { ".git/hooks/pre-commit": hook, ".git/hooks/post-commit": leaving }, 0o755)
    const own = testService()
    const id = await own.add(host.fields(repo.path))
    const git = (await own.git(id))!
    const hookStarts = () => expect.poll(() => existsSync(join(repo.path, "pid"))).toBe(true)

    // The clock is replaced before the commit starts, so that a time limit set for it runs on the
    // fake one. Nine minutes stay just below the ten of `LONG_TIMEOUT_MS`; a shorter limit would
    // end the commit here.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
    onTestFinished(() => void vi.useRealTimers())
    repo.write({ a: "1" })
    repo.git("add", "a")
    const committed = git.commit("slow")
    await hookStarts()
    vi.advanceTimersByTime(9 * 60_000)
    vi.useRealTimers()
    // The hook is still waiting at this point, so this answer shows that a review isn't held up by
    // a running commit.
    expect((await git.review()).staged).toHaveLength(1)
    repo.write({ done: "" })
    await committed
    const left = Number(repo.text("left"))
    expect(isRunning(left)).toBe(true)
    process.kill(left)

    // With `done` left in place the next hook would end at once, and with the old `pid`
    // `hookStarts` would not wait for it.
    for (const name of ["pid", "done", ".git/hooks/post-commit"]) rmSync(join(repo.path, name))
    const endedBy = async (end: () => Promise<unknown>) => {
      // The expectation is attached before `end` runs, so the rejection finds a handler. The hook
      // must be gone as soon as `end` resolves, which is why that is checked before `ended` is
      // awaited.
      const ended = expect(git.commit("slow")).rejects.toThrow("Aborted")
      await hookStarts()
      await end()
      expect(isRunning(Number(repo.text("pid")))).toBe(false)
      await ended
      rmSync(join(repo.path, "pid"))
    }
    // Nothing is staged now, but Git runs the pre-commit hook before it looks for something to
    // commit.
    await endedBy(own.stop)
    // Signing out stops the service too, and the next user works on.
    repo.write({ a: "2", done: "" })
    repo.git("add", "a")
    await git.commit("again")
    rmSync(join(repo.path, "done"))
    repo.write({ a: "3" })
    repo.git("add", "a")
    await endedBy(() => own.remove(id))
  })

  it("takes only a missing origin for removed", async () => {
    const repo = repository({ a: "" })
    const git = await gitAt(repo.path)
    expect(await git.removeRemote()).toEqual({ isRepository: true })
    const origin = await git.setRemote(repository().path)
    // The branch now tracks a remote that has no address, and "origin" has to be shown in its
    // place.
    repo.git("config", `branch.${repo.git("branch", "--show-current")}.remote`, "gone")
    expect(await git.remote()).toEqual(origin)
    expect(await git.checkRemote()).toEqual({ status: "connected" })
    // Git refuses to change its configuration while this lock exists. The origin is there but
    // can't be removed, and that must not pass for success.
    repo.write({ ".git/config.lock": "" })
    await expect(git.removeRemote()).rejects.toThrow("Не удалось обновить remote Git-репозитория")
  })
})
