// Signs the user in through GitHub's client. Without a terminal it opens no browser: it prints a one-time code and an
// address, then waits until the user has entered the code there. Each page runs at most one such process.
import { spawn } from "node:child_process"
import { stripVTControlCharacters } from "node:util"
import { isMissing } from "@zodezidez/core/util/missing"
import type { GitHubLogin } from "../../../bridge/records/git.ts"
import type { ShellPage, ShellSystem } from "../../shell/contract.ts"
import { safeExternalUrl } from "../../shell/url-rules.ts"
import { GITHUB_HOST } from "../remote-url.ts"
import { cliOptions, NO_CLI } from "./cli.ts"

// The scope is for adding an SSH key; by itself the client asks only for repositories.
const SCOPE = ["--scopes", "write:public_key"]
const LOGIN = ["auth", "login", "--hostname", GITHUB_HOST, "--git-protocol", "ssh", "--web", ...SCOPE]
const CANCELLED = "Вход в GitHub отменён"

/** Both must be followed by white space, or they may be only half printed. */
function readPrompt(printed: string) {
  const code = /one-time code: (\S+)\s/.exec(printed)?.[1]
  const url = safeExternalUrl(/web browser: (\S+)\s/.exec(printed)?.[1])
  return code && url ? { code, url } : undefined
}

interface Login {
  readonly answer: Promise<GitHubLogin>
  cancel(): void
}

export type GitHubLogins = ReturnType<typeof createGitHubLogins>

export function createGitHubLogins(system: Pick<ShellSystem, "openUrl">) {
  const logins = new Map<number, Login>()

  function run(page: ShellPage): Login {
    const prompt = Promise.withResolvers<{ code: string; url: string }>()
    const client = spawn("gh", LOGIN, { ...cliOptions(), stdio: ["ignore", "ignore", "pipe"] })
    const end = (message: string) => {
      stopWatching()
      if (logins.get(page.id) === login) logins.delete(page.id)
      prompt.reject(new Error(message))
    }

    let printed = ""
    client.stderr.setEncoding("utf8").on("data", (text: string) => {
      printed = stripVTControlCharacters(printed + text)
      const read = readPrompt(printed)
      if (read) prompt.resolve(read)
    })
    client.on("error", (error) => end(isMissing(error) ? NO_CLI : error.message))
    client.on("close", () => end(printed.trim() || "Не удалось начать вход в GitHub"))

    const login: Login = {
      answer: prompt.promise.then(({ code, url }) => {
        // The code is still of use to someone who opens the address by hand.
        system.openUrl(url).catch((error) => console.error(`Не удалось открыть ${url}`, error))
        return { status: "waiting", code }
      }),
      cancel() {
        end(CANCELLED)
        client.kill()
      },
    }
    const stopWatching = page.onDestroyed(login.cancel)
    logins.set(page.id, login)
    return login
  }

  return {
    /** While a sign-in runs, its code is answered again. */
    async startGitHubLogin(page: ShellPage): Promise<GitHubLogin> {
      if (page.isDestroyed) throw new Error(CANCELLED)
      return (logins.get(page.id) ?? run(page)).answer
    },
    /** Whether there was one to end. */
    cancelGitHubLogin(page: ShellPage): boolean {
      const login = logins.get(page.id)
      login?.cancel()
      return login !== undefined
    },
    stop() {
      for (const login of logins.values()) login.cancel()
    },
  }
}
