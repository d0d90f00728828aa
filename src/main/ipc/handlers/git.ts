// The channels of a project's repository: its review, history, branches and remote.
import { listVcsDiff } from "../../chat/client/projects.ts"
import { localGit } from "../../git/local-git.ts"
import { gitRemoteUrl } from "../../git/remote-url.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import type { Handlers } from "../handler.ts"
import {
  gitChangeRequest,
  gitCommitFileRequest,
  gitCommitPageRequest,
  gitCommitRequest,
  gitRemoteRequest,
  gitReviewFilePreviewRequest,
  gitSyncRequest,
} from "../requests/git.ts"
import { workspaceRef } from "../requests/workspace.ts"
import type { Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly workspaces: Workspaces
  /**
   * Only vcs:diff uses the agent server; the git channels work through local git or the SSH
   * service.
   */
  readonly servers: Pick<Servers, "openProject">
  readonly sshWorkspaces: Pick<SshWorkspaceService, "git">
}

export const gitHandlers = ({ workspaces, servers, sshWorkspaces }: Needs) => {
  // Picks the git implementation for a project. It takes an unknown value because some channels
  // pass the page's value straight in as the workspace, while others pass the workspace their
  // request parser has split off.
  const gitOf = (workspace: unknown) =>
    workspaces.dispatch(workspace, { local: localGit, ssh: (id) => sshWorkspaces.git(id) })

  return {
    "vcs:diff": async (context, value) => {
      // The value here is the workspace reference itself. An SSH project is answered from its git
      // review and opens no agent server; any other project is answered by its server.
      if (workspaceRef(value).kind === "ssh") {
        const { staged, changes } = await (await gitOf(value)).review()
        // Staged entries come first and nothing is merged: two staged and one unstaged entry give
        // three, and a file present in both lists appears twice.
        return [...staged, ...changes]
      }
      const { server, directory } = await servers.openProject(context, value)
      return listVcsDiff(server, directory)
    },

    "git:review": async (_, workspace) => (await gitOf(workspace)).review(),
    "git:branches": async (_, workspace) => (await gitOf(workspace)).branches(),
    "git:review-file-diff": async (_, value) => {
      // The workspace only chooses the implementation. The remaining fields go on as one object,
      // so a field added to the parsed request reaches reviewFileDiff without a change here.
      const { workspace, ...file } = gitReviewFilePreviewRequest(value)
      return (await gitOf(workspace)).reviewFileDiff(file)
    },
    "git:review-file-preview": async (_, value) => {
      // Parsed exactly as for the diff above, so both channels accept the same request and differ
      // only in the operation they call.
      const { workspace, ...file } = gitReviewFilePreviewRequest(value)
      return (await gitOf(workspace)).reviewFilePreview(file)
    },
    "git:commit-page": async (_, value) => {
      const { workspace, offset } = gitCommitPageRequest(value)
      return (await gitOf(workspace)).commitPage(offset)
    },
    "git:commit-file-diff": async (_, value) => {
      const { workspace, ...file } = gitCommitFileRequest(value)
      return (await gitOf(workspace)).commitFileDiff(file)
    },

    "git:change": async (_, value) => {
      // The rest of the parsed request is the change itself, and it is handed over whole.
      const { workspace, ...change } = gitChangeRequest(value)
      return (await gitOf(workspace)).change(change)
    },
    "git:commit": async (_, value) => {
      // Besides the message, commit receives what the request gave as shown; both implementations
      // must accept the pair.
      const { workspace, message, shown } = gitCommitRequest(value)
      return (await gitOf(workspace)).commit(message, shown)
    },
    "git:fetch": async (_, value) => (await gitOf(gitSyncRequest(value).workspace)).fetch(),
    "git:pull": async (_, value) => {
      // Fetch, pull and push share one parser. Fetch takes only the workspace from it, while pull
      // and push also hand on the branch.
      const { workspace, branch } = gitSyncRequest(value)
      return (await gitOf(workspace)).pull(branch)
    },
    "git:push": async (_, value) => {
      const { workspace, branch } = gitSyncRequest(value)
      return (await gitOf(workspace)).push(branch)
    },

    "git:remote": async (_, workspace) => (await gitOf(workspace)).remote(),
    "git:set-remote": async (_, value) => {
      const { workspace, url } = gitRemoteRequest(value)
      // The address passes through gitRemoteUrl before either implementation sees it. If that
      // throws, setRemote is not called and the remote stays as it was.
      return (await gitOf(workspace)).setRemote(gitRemoteUrl(url))
    },
    "git:remove-remote": async (_, workspace) => (await gitOf(workspace)).removeRemote(),
    "git:check-remote": async (_, workspace) => (await gitOf(workspace)).checkRemote(),
  } satisfies Handlers
}
