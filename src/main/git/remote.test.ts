/*
 * Exercises the way of a remote's address from typed text to a checked origin. The tables pin the
 * parsing and the choice of message without running Git; the last two tests run real Git in
 * temporary repositories. One takes origin through its states in order, each step relying on the
 * one before, and the other ends a hanging check through a signal of its own.
 */
import { existsSync } from "node:fs"
import { join } from "node:path"
import { repository } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { expect, test } from "vitest"
import { localGit, localMachine } from "./local-git.ts"
import { checkGitRemoteAccess, gitRemoteAccessMessage } from "./remote.ts"
import { gitRemoteUrl } from "./remote-url.ts"
import { requireRepository } from "./repository.ts"

// In the third case the pattern ignores case and keeps the host as typed, the lazy name stops
// before `.GIT`, and `.git` is appended.
test.each([
  [" owner/repo ", "https://github.com/owner/repo.git"],
  ["owner/repo.git", "https://github.com/owner/repo.git"],
  ["GitHub.com/owner/my.repo.GIT", "https://GitHub.com/owner/my.repo.git"],
  ["git@host.example:owner/repo.git", "git@host.example:owner/repo.git"],
  ["ssh://host.example:22/repo", "ssh://host.example:22/repo"],
])("%j is the address %j", (typed, url) => expect(gitRemoteUrl(typed)).toBe(url))

// The first two carry a user, the third has only `/` for a path, and the last two use protocols
// that are not listed.
test.each(["https://u:p@h.example/r", "ssh://git@h.example/r", "https://h.example/", "file:///r", "ext::sh -c x"])(
  "%j is no address",
  (typed) => expect(() => gitRemoteUrl(typed)).toThrow("Укажите HTTPS-"),
)

// The first complaint fits two patterns, which pins their order: access is tried before the
// timeout.
test.each([
  ["Permission denied; timed out", "gh auth setup-git"],
  ["could not read Password for 'https://me@host.example': terminal prompts disabled", "gh auth setup-git"],
  ["ERROR: Repository not found.", "Репозиторий не найден"],
  ["Could not resolve host: x", "Не удалось подключиться"],
  ["Host key verification failed.", "SSH-сервер не подтверждён"],
])("%j is explained", (complaint, message) => expect(gitRemoteAccessMessage(complaint)).toContain(message))

test("origin is added, changed, checked and removed, and its token is never shown", async () => {
  const repo = repository({ a: "" })
  const git = localGit(repo.path)
  expect(await git.checkRemote()).toEqual({ status: "origin-missing" })
  expect(await git.removeRemote()).toEqual({ isRepository: true })
  await git.setRemote(repository({ a: "" }).path)
  expect(await git.checkRemote()).toEqual({ status: "connected" })
  await git.setRemote("/no/such")
  expect(await git.checkRemote()).toMatchObject({ message: expect.stringContaining("Не удалось проверить доступ") })

  // Set through Git directly, so that reading has to hide the token. Everything up to the last `@`
  // before the path goes, `me:t@ken@`, while the one in `r@1` stays.
  repo.git("remote", "set-url", "origin", "https://me:t@ken@host.example/r@1.git")
  expect(await git.remote()).toEqual({ isRepository: true, url: "https://host.example/r@1.git" })
  await git.removeRemote()
  expect(repo.git("remote")).toBe("")
})

test("a check that runs out of time says so and leaves no transport behind", async () => {
  const repo = repository({ a: "" })
  repo.git("remote", "add", "origin", "git@host.invalid:r")
  repo.git("config", "ssh.variant", "simple")
  // `exec` keeps the shell's process number for `sleep`, `mv` makes the file appear only once it
  // is written, and `#` drops the arguments that Git appends.
  repo.git("config", "core.sshCommand", "echo $$ > new; mv new pid; exec sleep 600 #")
  const time = new AbortController()
  const answer = checkGitRemoteAccess(await requireRepository(localMachine, repo.path), time.signal)
  // Aborting earlier could end Git before the transport exists, and the last expectation would
  // have nothing to observe.
  await expect.poll(() => existsSync(join(repo.path, "pid"))).toBe(true)
  time.abort()
  expect(await answer).toMatchObject({ message: expect.stringContaining("за 15 секунд") })
  await expect.poll(() => isRunning(Number(repo.text("pid")))).toBe(false)
})
