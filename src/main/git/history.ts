// The commits of a repository: its history in pages, those that are not pushed yet, and what one did to a file.
import { items } from "@zodezidez/core/git/invocation"
import type {
  GitCommitEntry,
  GitCommitFileRef,
  GitCommitPage,
  GitOutgoing,
  GitReviewFile,
} from "../../bridge/records/git.ts"
import { currentBranch, upstreamBranch } from "./branches.ts"
import { patchLines, patchStatus } from "./patch.ts"
import type { Repository } from "./repository.ts"

const GIT_COMMIT_PAGE_SIZE = 100

const COMMIT_MARK = "\x1e"
export const LOG = [
  "log",
  "--topo-order",
  "--decorate=short",
  "--date=short",
  "--name-only",
  "-z",
  "--format=tformat:%x1e%H%x00%P%x00%D%x00%s%x00%an%x00%as%x00%b%x00",
]

/** Walks the fields instead of splitting at the mark, which a message may hold too. */
function gitCommits(log: string): GitCommitEntry[] {
  const commits: GitCommitEntry[] = []
  // What follows the last NUL is nothing, or half a field of a log that was cut off.
  const fields = log.split("\0").slice(0, -1).values()
  const next = () => fields.next().value ?? ""
  for (const field of fields) {
    if (field.startsWith(COMMIT_MARK) && /^[\da-f]{40,64}$/.test(field.slice(1))) {
      const parents = next().split(" ").filter(Boolean)
      const refs = next().split(", ").filter(Boolean)
      const [subject, author, date, body] = [next(), next(), next(), next()]
      commits.push({ id: field.slice(1), parents, subject, body, author, date, refs, files: [] })
    } else {
      const file = field.replace(/^\r?\n/, "")
      if (file) commits.at(-1)?.files.push(file)
    }
  }
  return commits
}

const isListed = ({ subject, author, date }: GitCommitEntry) => Boolean(subject && author && date)

/** Offsets count every commit, also those that are not listed. */
export async function listGitCommitPage(repository: Repository, offset: number): Promise<GitCommitPage> {
  const range = ["--all", "-n", String(GIT_COMMIT_PAGE_SIZE + 1), "--skip", String(offset)]
  const { stdout, isCutOff = false } = await repository.run([...LOG, ...range])
  const commits = gitCommits(stdout.toString())
  return {
    commits: commits.slice(0, GIT_COMMIT_PAGE_SIZE).filter(isListed),
    hasMore: commits.length > GIT_COMMIT_PAGE_SIZE || isCutOff,
  }
}

/** What HEAD has beyond its upstream. Without an upstream every commit is unpushed, and none is listed. */
export async function listGitUnpushed(
  repository: Repository,
): Promise<{ hasUnpushedCommits: boolean; outgoing?: GitOutgoing }> {
  const upstream = await upstreamBranch(repository)
  const log =
    upstream && (await repository.run([...LOG, "-n", String(GIT_COMMIT_PAGE_SIZE), "@{upstream}..HEAD", "--"]))
  if (!log || log.exitCode > 0) {
    return { hasUnpushedCommits: (await repository.line("rev-parse", "--verify", "HEAD")) !== "" }
  }
  const unpushed = gitCommits(log.stdout.toString())
  const commits = unpushed.filter(isListed)
  const branch = commits.length > 0 && (await currentBranch(repository))
  return { hasUnpushedCommits: unpushed.length > 0, ...(branch && { outgoing: { branch, upstream, commits } }) }
}

export async function showCommitFile(repository: Repository, { commitID, path }: GitCommitFileRef) {
  const show = (...args: string[]) => repository.run(["show", "--format=", "--first-parent", "--find-renames", ...args])
  const result = await show("--unified=3", commitID, "--", path)
  if (patchStatus(result.stdout.toString()) !== "added") return result
  // Limited to one path, Git takes a renamed file for a new one.
  const renames = items((await show("--name-status", "--diff-filter=R", "-z", commitID)).stdout)
  const from = renames.find((_, index) => index % 3 === 1 && renames[index + 1] === path)
  return from ? show("--unified=3", commitID, "--", from, path) : result
}

export const commitFile = (file: string, patch: string): GitReviewFile => ({
  file,
  patch,
  ...patchLines(patch),
  status: patchStatus(patch),
})
