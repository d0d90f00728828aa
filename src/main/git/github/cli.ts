// GitHub's command-line client: whether it is there, and whom it has signed in.
import { execFile } from "node:child_process"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import type { GitHubAuthState } from "../../../bridge/records/git.ts"
import { GITHUB_HOST } from "../remote-url.ts"

export const NO_CLI = "GitHub CLI не установлен"

export const cliOptions = () => ({ env: childEnvironment(), windowsHide: true })

/** The trimmed output; nothing when the client is missing or fails. */
export const runGitHubCli = (...args: string[]) =>
  new Promise<string | undefined>((resolve) => {
    execFile("gh", args, cliOptions(), (error, output) => resolve(error ? undefined : output.trim()))
  })

export const hasGitHubCli = async () => (await runGitHubCli("--version")) !== undefined

export async function getGitHubAuthState(): Promise<GitHubAuthState> {
  if (!(await hasGitHubCli())) return { ghAvailable: false, authenticated: false }
  const login = await runGitHubCli("api", "user", "--hostname", GITHUB_HOST, "--jq", ".login")
  return login ? { ghAvailable: true, authenticated: true, login } : { ghAvailable: true, authenticated: false }
}
