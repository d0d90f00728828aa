// Checks the Git requests. A path is passed on exactly as sent: " a" and "a" are two files.
import type * as Git from "../../../bridge/records/git.ts"
import { isNonNegativeSafeInteger } from "../../util/integers.ts"
import { isNonBlank, isOneOf, recordInput, refuse, requiredName, trimmedInput } from "./input.ts"
import { workspaceRef } from "./workspace.ts"

const BAD_FILE = "Git-файл указан некорректно"
const BAD_BASIS = "Состояние Git указано некорректно"

// Git reads a list of paths as NUL-separated text, in which a NUL would make two paths of one.
const isPath = (value: unknown): value is string => isNonBlank(value) && !value.includes("\0")

/** One that can't be read is refused, as without it anything would go. */
const shownLines = (value: unknown): { shown?: Git.GitShownLines } => {
  // Without `shown` no key is added at all, so the spread in `changeOf` leaves the change as it
  // is.
  if (value === undefined) return {}
  // Null and other non-records become an empty record here. They then fail the check below and
  // don't pass for an absent `shown`.
  const { patch, additions, deletions } = recordInput(value)
  // An empty patch counts as complete: `{ patch: "", additions: 1, deletions: 0 }` passes, while
  // `{ patch: "" }` is refused for its missing counts.
  const isComplete =
    typeof patch === "string" && isNonNegativeSafeInteger(additions) && isNonNegativeSafeInteger(deletions)
  return isComplete ? { shown: { patch, additions, deletions } } : refuse(BAD_FILE)
}

const changeOf = ({ action, path, shown }: Record<string, unknown>): Git.GitChange => {
  // Discarding takes a single path, and only here is `shown` read. A discard with a list or a bad
  // path falls through to the next check, which refuses it, as "discard" is not among its choices.
  if (action === "discard" && isPath(path)) return { path, action, ...shownLines(shown) }
  if (!isOneOf(action, ["stage", "unstage"])) return refuse(BAD_FILE)
  if (isPath(path)) return { path, action }
  // To Git, no paths at all can mean every file.
  return Array.isArray(path) && path.length > 0 && path.every(isPath) ? { path: [...path], action } : refuse(BAD_FILE)
}

export const gitChangeRequest = (value: unknown): Git.GitChangeRequest => {
  const input = recordInput(value)
  // Runs before the project is checked, so a request with both a bad path and a bad project is
  // refused for the path.
  const change = changeOf(input)
  // Only a literal true sets the flag. With "true" or false the spread adds nothing, and the key
  // stays out.
  return { workspace: workspaceRef(input.workspace), ...change, ...(input.untracked === true && { untracked: true }) }
}

const shownBasis = (value: unknown): { shown?: Git.GitBasis } => {
  if (value === undefined) return {}
  const { branch, staged } = recordInput(value)
  // Either text may be empty, but both must be there.
  const isComplete = typeof branch === "string" && typeof staged === "string"
  return isComplete ? { shown: { branch, staged } } : refuse(BAD_BASIS)
}

export const gitCommitRequest = (value: unknown): Git.GitCommitRequest => {
  const input = recordInput(value)
  const message = requiredName(input.message, "Сообщение коммита не указано")
  // Measured after trimming: 10,000 characters with blanks around them still pass.
  if (message.length > 10_000) return refuse("Сообщение коммита слишком длинное")
  return { workspace: workspaceRef(input.workspace), message, ...shownBasis(input.shown) }
}

export const gitSyncRequest = (value: unknown): Git.GitSyncRequest => {
  const { workspace, branch } = recordInput(value)
  // An empty branch is a value like any other. The spread below therefore compares with
  // `undefined` and does not test for truth.
  if (branch !== undefined && typeof branch !== "string") return refuse(BAD_BASIS)
  return { workspace: workspaceRef(workspace), ...(branch !== undefined && { branch }) }
}

export const gitCommitFileRequest = (value: unknown): Git.GitCommitFileRequest => {
  const input = recordInput(value)
  const commitID = trimmedInput(input.commitID)
  // The pattern is anchored at both ends and wants the full 40 hex digits, so neither a short
  // hash, a ref name nor text like an option can stand in for a commit. The ID is trimmed first,
  // the path is not.
  if (!isPath(input.path) || !/^[\da-f]{40}$/i.test(commitID)) return refuse("Git-коммит указан некорректно")
  return { workspace: workspaceRef(input.workspace), commitID, path: input.path }
}

export const gitReviewFilePreviewRequest = (value: unknown): Git.GitReviewFileRequest => {
  const { workspace, path, section } = recordInput(value)
  if (!isPath(path) || !isOneOf(section, ["staged", "changes"])) return refuse(BAD_FILE)
  return { workspace: workspaceRef(workspace), path, section }
}

export const gitCommitPageRequest = (value: unknown): Git.GitCommitPageRequest => {
  const { workspace, offset } = recordInput(value)
  // Both ends are included: 0 and 1,000,000 pass, while -1, 1.5 and "1" do not.
  if (!isNonNegativeSafeInteger(offset) || offset > 1_000_000) return refuse("Некорректное смещение истории Git")
  return { workspace: workspaceRef(workspace), offset }
}

export const gitWorktreeRequest = (value: unknown): Git.GitWorktreeRequest => {
  const input = recordInput(value)
  const name = requiredName(input.name, "Не указано название новой ветки")
  // Tests the trimmed name. Slashes and dots are outside the set, so "../a" is refused.
  if (!/^[A-Za-z\d-]+$/.test(name))
    return refuse("Название ветки может содержать только латинские буквы, цифры и дефисы")
  return { workspace: workspaceRef(input.workspace), name }
}

export const gitRemoteRequest = (value: unknown): Git.GitRemoteRequest => {
  const { workspace, url } = recordInput(value)
  // Just the type is checked; the text goes on untrimmed and unparsed.
  if (typeof url !== "string") return refuse("Некорректный адрес Git-репозитория")
  return { workspace: workspaceRef(workspace), url }
}

export const sshKeyUploadRequest = (value: unknown): Git.SshKeyUploadRequest => {
  // No project is read, so this answer carries no `workspace`.
  const { keyID, title } = recordInput(value)
  return typeof keyID === "string" && typeof title === "string" ? { keyID, title } : refuse("Некорректный SSH-ключ")
}
