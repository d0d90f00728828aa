// What the history writes about a commit: its refs, its date, its message and its address on GitHub.
import type { GitCommitEntry } from "../../../../bridge/records/git.ts"

export interface CommitRef {
  kind: "head" | "tag" | "remote" | "branch"
  label: string
}

export interface BodyBlock {
  kind: "list" | "text"
  lines: string[]
}

export function readRef(ref: string): CommitRef {
  if (ref.startsWith("HEAD ->")) return { kind: "head", label: ref.slice("HEAD ->".length).trimStart() }
  if (ref.startsWith("tag:")) return { kind: "tag", label: ref.slice("tag:".length).trimStart() }
  return { kind: ref.startsWith("origin/") ? "remote" : "branch", label: ref }
}

export const shortID = ({ id }: GitCommitEntry) => id.slice(0, 7)

export const commitMessage = ({ subject, body }: GitCommitEntry) => (body.trim() ? `${subject}\n\n${body}` : subject)

/** Git takes any date from a commit's author, so one that cannot be read is shown as it is. */
export function commitDate(date: string) {
  const midnight = new Date(`${date}T00:00:00Z`)
  if (Number.isNaN(midnight.getTime())) return date
  return midnight.toLocaleDateString("ru-RU", { dateStyle: "long", timeZone: "UTC" })
}

export function bodyBlocks(body: string): BodyBlock[] {
  const blocks: BodyBlock[] = []
  for (const line of body.split("\n")) {
    const item = /^\s*-\s+(\S.*)/.exec(line)?.[1]
    const kind = item === undefined ? "text" : "list"
    if (blocks.at(-1)?.kind !== kind) blocks.push({ kind, lines: [] })
    blocks.at(-1)!.lines.push(item ?? line)
  }
  return blocks.filter(({ lines }) => lines.some((line) => line.trim()))
}

export function gitHubCommitUrl(remoteURL: string, commitID: string) {
  const repository = /github\.com[:/](.*)$/i.exec(remoteURL)?.[1]?.replace(/\.git$/, "") ?? ""
  return /^[^/]+\/[^/]+$/.test(repository) ? `https://github.com/${repository}/commit/${commitID}` : undefined
}
