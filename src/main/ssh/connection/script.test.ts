/*
 * Runs the kept shell's script as a local process under several kinds of `sh`, its streams joined
 * into a channel, and sends it orders whose codes and outputs must come back exactly. The orders
 * share one shell, so their sequence matters: the last one makes it end. Bare emitters play a
 * channel that closes early.
 */
import { spawn } from "node:child_process"
import { EventEmitter } from "node:events"
import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { which } from "@zodezidez/core/util/which"
import type { ClientChannel } from "ssh2"
import { expect, it, onTestFinished } from "vitest"
import { shellQuote } from "./quote.ts"
import { watchCommand } from "./running-command.ts"
import { KEPT_SHELL, orderText } from "./script.ts"

/** Each is the `sh` of some system. */
const programs = ["dash", "bash", "zsh", "busybox", "mksh"]

it.for(programs)("%s runs orders exactly, one after another", async (program, { skip }) => {
  const path = which(program) ?? ""
  skip(!path && process.env.CI !== "true", `this test needs ${program}`)
  const sh = join(temporaryFolder(), "sh")
  symlinkSync(path, sh)
  // Detached, the shell leads its own process group, so its id is also the group's, which
  // `velto_is_member` relies on.
  const shell = spawn("/bin/sh", ["-c", KEPT_SHELL.replaceAll("/bin/sh", sh)], { detached: true })
  onTestFinished(() => void shell.kill())
  const channel = Object.assign(shell.stdout, { stderr: shell.stderr }) as unknown as ClientChannel

  let count = 0
  async function run(command: string, input = "") {
    const mark = `mark-${count++}`
    const { ended, takesNext } = watchCommand(channel, mark, Number.POSITIVE_INFINITY)
    shell.stdin.write(orderText(command, mark, Buffer.byteLength(input)) + input)
    const result = await ended
    await takesNext
    return [result?.exitCode, String(result?.stdout), String(result?.stderr)]
  }

  const ascii = String.fromCharCode(...Array.from({ length: 127 }, (_, index) => index + 1))
  const value = `\n  ${ascii}\\\n йцукенгшщзхъфывапролджэячсмитьбю \u2028 `
  expect(await run(`printf %s ${shellQuote(value)}; echo no >&2; exit 3`)).toEqual([3, value, "no\n"])
  // Two bytes a letter in UTF-8: the order must name 1,000,000, not 500,000, and `head -c 2` gets
  // one whole letter.
  const input = "ю".repeat(500_000)
  expect(await run("cat", input)).toEqual([0, input, ""])
  // What a command doesn't read is not the next order.
  expect(await run("head -c 2; exec true", input)).toEqual([0, "ю", ""])
  expect(await run("cat; trap 'echo end' EXIT; cd /; unset PATH")).toEqual([0, "end\n", ""])
  // The folder and PATH were changed in the command's own `sh` only, so the kept one still has
  // both.
  expect(await run("pwd; sleep 0")).toEqual([0, `${process.cwd()}\n`, ""])
  expect(shell.exitCode).toBeNull()
  // It would be ended with a later order.
  const [, left] = await run("sleep 600 </dev/null >/dev/null 2>&1 9>&- & echo $!")
  onTestFinished(() => void process.kill(Number(left)))
  // The sleep holds neither output nor descriptor 9, but it is new in the group and its parent has
  // left, so `velto_is_alone` fails.
  await expect.poll(() => shell.exitCode).not.toBeNull()
})

it("runs an order again only when the host has ended the shell before it, not when the news are lost", async () => {
  // The arguments are those of ssh2's "close" event: an exit code, then a signal's name. No mark
  // has come before it.
  const closing = (...exit: unknown[]) => {
    const channel = Object.assign(new EventEmitter(), { stderr: new EventEmitter() })
    const { ended } = watchCommand(channel as unknown as ClientChannel, "mark", 1)
    channel.emit("close", ...exit)
    return ended
  }
  expect(await closing(null, "SIGKILL")).toBeUndefined()
  await expect(closing(undefined)).rejects.toThrow("SSH-сервер прервал команду")
})
