/*
 * Runs pushes and commits in real repositories whose ssh command or hook is a small shell script,
 * to see how long processes live and what they can reach. The scripts leave their process ids in a
 * file, which the tests then check against the running processes.
 */
import { existsSync } from "node:fs"
import { join } from "node:path"
import { spawn } from "@zodezidez/core/pty/process"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { expect, onTestFinished, test } from "vitest"
import { localGit, stopLocalGit } from "./local-git.ts"

/** Its remote can only be reached through these shell commands. */
function repositoryBehind(transport: string) {
  const repo = repository({ a: "" })
  repo.git("remote", "add", "origin", "git@host.invalid:r")
  // With this variant Git doesn't first call the command with -G to find out which options it
  // knows.
  repo.git("config", "ssh.variant", "simple")
  // Git appends the host and its remote command to this line; the "#" turns them into a shell
  // comment.
  repo.git("config", "core.sshCommand", `${transport} #`)
  return repo
}

test("a question of a helper finds no terminal, and the push fails", async () => {
  const repo = repositoryBehind('read answer < /dev/tty; echo "no answer" >&2; exit 1')
  const push = `import { localGit } from ${JSON.stringify(join(import.meta.dirname, "local-git.ts"))}
    await localGit(${JSON.stringify(repo.path)}).push().catch((error) => console.log("FAILED", error.message))`
  // The host gets a terminal of its own. Otherwise the helper might find none merely because the
  // tests run without one.
  const host = spawn(process.execPath, ["--input-type=module", "-e", push], {
    name: "xterm",
    cwd: repo.path,
    env: childEnvironment(),
  })
  onTestFinished(() => host.kill())
  let printed = ""
  host.onData((text) => (printed += text))
  await expect.poll(() => printed).toMatch(/FAILED Не удалось отправить Git-коммиты: .*no answer/s)
})

test("a push that is under way ends with the app", async () => {
  // An ignored TERM stays ignored after exec, so a polite signal would not end it. The id keeps
  // its value through exec, and the rename lets "pid" appear only once it is fully written.
  const repo = repositoryBehind("trap '' TERM; echo $$ > new; mv new pid; exec sleep 600")
  // Awaited later but attached now, so that the rejection has a handler when it comes.
  const failed = expect(localGit(repo.path).push()).rejects.toThrow("Операция прервана")
  await expect.poll(() => existsSync(join(repo.path, "pid"))).toBe(true)
  await stopLocalGit()
  await failed
  expect(isRunning(Number(repo.text("pid")))).toBe(false)
})

test("a commit is done with Git, whatever its hook has left running", async () => {
  const repo = repository({ a: "" })
  // The sleeper inherits the hook's output. Waiting for that output to close would hold the commit
  // for ten minutes.
  writeFiles(repo.path, { ".git/hooks/post-commit": "#!/bin/sh\nsleep 600 &\necho $! > pid\n" }, 0o755)
  repo.write({ a: "1" })
  repo.git("add", "a")
  await localGit(repo.path).commit("x")
  const left = Number(repo.text("pid"))
  expect(isRunning(left)).toBe(true)
  process.kill(left)
})
