// The channels of the user's access to GitHub. They concern this machine and take no project.
import { getGitHubAuthState } from "../../git/github/cli.ts"
import type { GitHubLogins } from "../../git/github/logins.ts"
import { listSshPublicKeys, uploadSshPublicKey } from "../../git/github/ssh-keys.ts"
import type { Shell } from "../../shell/contract.ts"
import type { Handlers } from "../handler.ts"
import { sshKeyUploadRequest } from "../requests/git.ts"

/**
 * Sign-in and cancel are tied to the page that asks, so each page ends its own sign-in. The key
 * channels read from the home folder the shell reports, not from one the page names, and an upload
 * request is parsed before any key is looked up.
 */
export const gitHubHandlers = ({ shell, gitHubLogins }: { shell: Shell; gitHubLogins: GitHubLogins }) =>
  ({
    "git:github-auth": getGitHubAuthState,
    "git:github-login": ({ page }) => gitHubLogins.startGitHubLogin(page),
    "git:github-login-cancel": ({ page }) => gitHubLogins.cancelGitHubLogin(page),
    "git:ssh-keys": () => listSshPublicKeys(shell.app.paths.home),
    "git:ssh-key-upload": (_, value) => uploadSshPublicKey(shell.app.paths.home, sshKeyUploadRequest(value)),
  }) satisfies Handlers
