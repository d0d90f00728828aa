// A repository's remote: reading its address, setting and removing "origin", and checking that it can be reached.
import type { GitRemoteAccess, GitRemoteState } from "../../bridge/records/git.ts"
import { unavailable } from "../util/unavailable.ts"
import { currentBranch, gitRemoteURL, gitTrackingRemote } from "./branches.ts"
import { withoutCredentials } from "./remote-url.ts"
import type { Repository } from "./repository.ts"

export const REMOTE_FAILURE = "Не удалось обновить remote Git-репозитория"
const ACCESS_TIMEOUT_MS = 15_000

const TIMED_OUT = "Сервер Git не ответил за 15 секунд. Проверьте сеть и повторите попытку."

/** The first that matches wins. */
const ACCESS_MESSAGES: readonly (readonly [RegExp, string])[] = [
  [
    /authentication|permission denied|could not read (?:username|password)/i,
    "Нет доступа к репозиторию. Войдите через GitHub CLI и выполните «gh auth setup-git» или настройте SSH-ключ.",
  ],
  [/repository not found/i, "Репозиторий не найден или у аккаунта нет к нему доступа."],
  [/timed out|timeout/i, TIMED_OUT],
  [
    /could not resolve host|failed to connect|network is unreachable/i,
    "Не удалось подключиться к Git-серверу. Проверьте сеть и адрес репозитория.",
  ],
  [
    /host key verification failed/i,
    "SSH-сервер не подтверждён. Подключитесь к нему один раз через системный Git или терминал.",
  ],
]

/**
 * Takes Git's stderr or an error's text. Whatever no pattern recognises, such as a complaint about
 * a missing local path, gets the general advice.
 */
export const gitRemoteAccessMessage = (complaint: string) =>
  ACCESS_MESSAGES.find(([pattern]) => pattern.test(complaint))?.[1] ??
  "Не удалось проверить доступ. Проверьте адрес репозитория и настройки Git."

/**
 * An empty address leaves the `url` key out altogether, which is how a repository without a remote
 * is told apart.
 */
export const remoteState = (url = ""): GitRemoteState => ({
  isRepository: true,
  ...(url && { url: withoutCredentials(url) }),
})

export async function getGitRemote(repository: Repository): Promise<GitRemoteState> {
  // The remote that the current branch tracks comes first, so the address shown may belong to
  // another remote than origin, the one that the functions below work on.
  const tracked = await gitTrackingRemote(repository, await currentBranch(repository))
  return remoteState(await gitRemoteURL(repository, tracked || "origin"))
}

/**
 * Compares whole names, so `origin2` does not count. A failed listing throws instead of passing
 * for a missing origin.
 */
const hasOrigin = async (repository: Repository) =>
  (await repository.require(REMOTE_FAILURE, ["remote"])).split(/\r?\n/).includes("origin")

export async function setGitRemote(repository: Repository, url: string): Promise<GitRemoteState> {
  // Git refuses to add a name that exists and to change one that does not.
  const command = (await hasOrigin(repository)) ? "set-url" : "add"
  // After `--` an address that begins with a dash is not read as an option.
  await repository.require(REMOTE_FAILURE, ["remote", command, "--", "origin", url])
  return remoteState(url)
}

export async function removeGitRemote(repository: Repository): Promise<GitRemoteState> {
  // Git fails on removing an unknown remote; the check makes a repeated removal succeed.
  if (await hasOrigin(repository)) await repository.require(REMOTE_FAILURE, ["remote", "remove", "origin"])
  return remoteState()
}

/**
 * The default signal is created with the call, so its 15 seconds also cover the search for origin.
 * That search stands outside the `try`: its failure rejects instead of becoming an answer.
 */
export async function checkGitRemoteAccess(
  repository: Repository,
  signal = AbortSignal.timeout(ACCESS_TIMEOUT_MS),
): Promise<GitRemoteAccess> {
  if (!(await hasOrigin(repository))) return { status: "origin-missing" }
  try {
    // Contacts the server but downloads no objects. `run` is used because a non-zero exit is an
    // answer here, explained from stderr.
    const { exitCode, stderr } = await repository.run(["ls-remote", "--heads", "origin"], { signal })
    return exitCode === 0 ? { status: "connected" } : unavailable(gitRemoteAccessMessage(stderr.toString()))
  } catch (error) {
    // The signal is asked, not the error, whose text depends on the abort reason. Other errors,
    // such as Git failing to start, are matched by their text.
    return unavailable(signal.aborted ? TIMED_OUT : gitRemoteAccessMessage(String(error)))
  }
}
