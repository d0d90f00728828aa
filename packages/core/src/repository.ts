// The ways in which people name a Git repository, and where its clone is kept.
import { join, normalize } from "node:path"
import { fileURLToPath } from "node:url"
import { Schema } from "effect"
import { isSafeSegment } from "./util/remote-path.ts"

export interface Reference {
  /** In lower case, with the port if there is one; "file" for a local repository. */
  readonly host: string
  readonly path: string
  readonly segments: ReadonlyArray<string>
  /** Only where the path has exactly two segments. */
  readonly owner?: string | undefined
  readonly repo: string
  /** What Git clones from. It may hold credentials. */
  readonly remote: string
  readonly label: string
  /** With its colon; only for references written as URLs. */
  readonly protocol?: string | undefined
}

const refused = { repository: Schema.String, message: Schema.String }

export class InvalidReferenceError extends Schema.TaggedError<InvalidReferenceError>()(
  "RepositoryInvalidReferenceError",
  refused,
) {}

export class UnsupportedLocalRepositoryError extends Schema.TaggedError<UnsupportedLocalRepositoryError>()(
  "RepositoryUnsupportedLocalRepositoryError",
  refused,
) {}

export class InvalidBranchError extends Schema.TaggedError<InvalidBranchError>()("RepositoryInvalidBranchError", {
  branch: Schema.String,
  message: Schema.String,
}) {}

export const isError = Schema.is(
  Schema.Union([InvalidReferenceError, UnsupportedLocalRepositoryError, InvalidBranchError]),
)

const github = "github.com"

const githubRemote = (path: string) => {
  const base = process.env.ZODEZIDEZ_REPO_CLONE_GITHUB_BASE_URL || `https://${github}`
  return new URL(`${path}.git`, base.endsWith("/") ? base : `${base}/`).href
}

const withoutSuffix = (part: string) => part.replace(/\.git$/, "")
const toSegments = (parts: ReadonlyArray<string>) => parts.map((part) => withoutSuffix(part.trim())).filter(Boolean)
const split = (path: string) => toSegments(path.split("/"))

/** Each part of the host and of the path becomes the name of a folder. */
const isFolderName = (part: string) => isSafeSegment(part) && !/[:\s]/.test(part)

const remoteReference = (
  written: string,
  parts: ReadonlyArray<string>,
  { remote, protocol }: Partial<Pick<Reference, "remote" | "protocol">> = {},
): Reference | undefined => {
  const segments = toSegments(parts)
  const repo = segments.at(-1)
  if (!repo || written.startsWith("-") || ![...written.split(":"), ...segments].every(isFolderName)) return undefined
  const host = written.toLowerCase()
  const path = segments.join("/")
  const owner = segments.length === 2 ? segments[0] : undefined
  return {
    ...{ host, path, segments, owner, repo, protocol },
    remote: remote ?? (host === github ? githubRemote(path) : `https://${host}/${path}.git`),
    label: host === github && owner ? path : `${host}/${path}`,
  }
}

const localPath = (url: URL) => {
  try {
    return normalize(fileURLToPath(url))
  } catch {
    // Such as the file of another host.
    return ""
  }
}

const fileReference = (url: URL, remote: string): Reference | undefined => {
  const path = localPath(url)
  const parts = path.split(/[/\\]+/).filter(Boolean)
  if (parts.length === 0) return undefined
  const segments = parts.map((part) => part.replace(/:$/, ""))
  return { host: "file", path, segments, repo: withoutSuffix(parts.at(-1)!), remote, label: path, protocol: "file:" }
}

/** Takes URLs, scp-style addresses, "host/path", and "owner/repo" or "github:owner/repo" for GitHub. */
export const parse = (input: string): Reference | undefined => {
  const text = input
    .trim()
    .replace(/^git\+/, "")
    .split("#", 1)[0]!
    .replace(/(?<!\/)\/+$/, "")
  const [, ...shorthand] = /^github:([^/\s]+)\/([^/\s]+)$/.exec(text) ?? []
  if (shorthand.length > 0) return remoteReference(github, shorthand)

  if (!text.includes("://")) {
    const [, host, path] = /^(?:[^@/\s]+@)?([^:/\s]+):(.+)$/.exec(text) ?? []
    if (host && path) return remoteReference(host, split(path), { remote: text })
    const [first = "", ...rest] = split(text)
    if (rest.length > 0 && (/[.:]/.test(first) || first === "localhost")) return remoteReference(first, rest)
    if (rest.length === 1) return remoteReference(github, [first, ...rest])
  }

  if (!URL.canParse(text)) return undefined
  const url = new URL(text)
  if (url.protocol === "file:") return fileReference(url, text)
  const { host, pathname, protocol } = url
  return remoteReference(host, split(pathname), { protocol, ...(host.toLowerCase() !== github && { remote: text }) })
}

export const isFile = ({ protocol }: Reference) => protocol === "file:"
export const isRemote = (reference: Reference) => !isFile(reference)

/** Like `parse`, but throws for what names no remote repository. */
export const parseRemote = (repository: string): Reference => {
  const reference = parse(repository)
  if (!reference) {
    const message = "Repository must be a git URL, host/path reference, or GitHub owner/repo shorthand"
    throw new InvalidReferenceError({ repository, message })
  }
  if (isRemote(reference)) return reference
  throw new UnsupportedLocalRepositoryError({ repository, message: "Local file repositories are not supported" })
}

export const isValidBranch = (branch: string) => /^(?!-)[\w/.-]+$/.test(branch) && !branch.includes("..")

export const validateBranch = (branch: string) => {
  if (isValidBranch(branch)) return
  const message =
    "Branch must contain only alphanumeric characters, /, _, ., and -, and cannot start with - or contain .."
  throw new InvalidBranchError({ branch, message })
}

export const cachePath = (root: string, { host, segments }: Reference, branch?: string) =>
  join(root, ...host.split(":"), ...segments) + (branch ? `@${encodeURIComponent(branch)}` : "")

export const cacheIdentity = ({ host, path }: Reference) => `${host}/${path}`

export const same = (first: Reference, second: Reference) => cacheIdentity(first) === cacheIdentity(second)
