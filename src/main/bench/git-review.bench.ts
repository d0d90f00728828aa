// The review of 1,000 changed files and 10,000 commits, against its bare Git commands in the same order and overlap.

import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import { repository } from "@zodezidez/core/testing/git-repository"
import { LOG } from "../git/history.ts"
import { localGit } from "../git/local-git.ts"
import { addCommits } from "../git/testing/history.ts"

/**
 * Builds a repository with a long history and many changed files, then times the host's review and
 * the bare commands in alternate rounds, so that a slow moment of the machine touches both.
 */
const FILES = 1000
const COMMITS = 10_000
const ROUNDS = 15

async function bareReview(cwd: string) {
  // Keeps commands such as `git status` from taking the optional lock to refresh the index.
  const env = { ...process.env, GIT_OPTIONAL_LOCKS: "0" }
  const git = (...args: string[]) => promisify(execFile)("git", args, { cwd, env })
  await git("rev-parse", "--show-toplevel")
  await git("status", "--porcelain=v1", "-z", "--untracked-files=all")
  // Started here but awaited only by the last log below, so both overlap with the other four
  // commands.
  const names = [git("branch", "--show-current"), git("rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{u}")]
  await Promise.all([
    git("diff", "--numstat", "-z", "--cached"),
    git("diff", "--numstat", "-z"),
    git(...LOG, "--all", "-n", "101"),
    git("rev-list", "--count", "@{u}..HEAD"),
    Promise.all(names).then(() => git(...LOG, "-n", "100", "@{u}..HEAD")),
  ])
}

export const bench: Bench = async () => {
  const repo = repository()
  addCommits(repo.path, COMMITS)
  repo.git("reset", "--hard")
  // Puts the upstream behind the tip, so that `@{u}..HEAD` has commits to list.
  repo.git("branch", "upstream", "HEAD~5")
  repo.git("branch", "--set-upstream-to", "upstream")
  repo.write(Object.fromEntries(Array.from({ length: FILES }, (_, index) => [`file-${index}`, "changed\n"])))

  const git = localGit(repo.path)
  // Runs untimed before the rounds, proves that the review sees every file and supplies the paths
  // for staging.
  const path = (await git.review()).changes.map(({ file }) => file)
  if (path.length !== FILES) throw new Error(`The review lists ${path.length} files`)
  const reviews: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    reviews.push(await timed(git.review))
    bare.push(await timed(() => bareReview(repo.path)))
  }
  // Comes after the rounds because staging changes the state that they review.
  const staging = await timed(() => git.change({ action: "stage", path }))

  return [
    {
      what: `host, review of ${FILES} files`,
      value: median(reviews),
      baseline: ["bare Git", median(bare)],
      aim: { times: 1.5 },
    },
    { what: `host, staging ${FILES} files`, value: staging },
  ]
}
