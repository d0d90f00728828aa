// The text of a changed file that Git takes for binary because it is written in UTF-16.
import type { GitFilePreview, GitReviewFileRef } from "../../bridge/records/git.ts"
import { unavailable } from "../util/unavailable.ts"
import { type FileVersion, MAX_GIT_PREVIEW_SIZE, type Repository } from "./repository.ts"
import { findChange } from "./review.ts"
import { gitStatus } from "./status.ts"

export const UNREADABLE_VERSION = "Не удалось прочитать версию файла"

/** Only little-endian text behind its byte order mark. */
function decodeGitUtf16Preview(bytes: Buffer): string | undefined {
  // Node would silently drop the last byte of an odd length. An empty file has no mark and ends
  // here too.
  if (bytes[0] !== 0xff || bytes[1] !== 0xfe || bytes.length % 2 !== 0) return undefined
  const text = bytes.toString("utf16le", 2)
  // A lone half of a surrogate pair, such as the bytes 00 D8 before a plain letter, means that
  // this is no UTF-16 text.
  return text.isWellFormed() ? text : undefined
}

/**
 * The staged version, found by its object id. The size is asked for first, so a blob over the
 * limit is not loaded.
 */
async function gitIndexBytes(repository: Repository, path: string): Promise<FileVersion> {
  // A file in conflict has no stage 0.
  const id = /^\d+ ([\da-f]{40,64}) 0\t/.exec(await repository.line("ls-files", "--stage", "-z", "--", path))?.[1]
  if (!id) return undefined
  if (Number(await repository.line("cat-file", "-s", id)) > MAX_GIT_PREVIEW_SIZE) return "too-large"
  const { exitCode, stdout } = await repository.run(["cat-file", "blob", id])
  return exitCode === 0 ? stdout : undefined
}

/**
 * The row is looked up before anything is read, so a path without a change in this section gets no
 * preview. The section then decides between the index and the working tree.
 */
export async function getGitReviewFilePreview(repository: Repository, file: GitReviewFileRef): Promise<GitFilePreview> {
  const { machine, root } = repository
  const entry = await findChange(repository, file)
  if (!entry) return unavailable("Изменение больше не доступно")
  if (gitStatus(entry, file.section) === "deleted") return unavailable("Удалённый файл нельзя показать")

  const version =
    file.section === "staged"
      ? await gitIndexBytes(repository, file.path)
      : await machine.readWorkingFile(root, file.path)
  if (version === "too-large") return unavailable(machine.tooLargeMessage)
  // An empty buffer is truthy and passes on to the decoder; this catches only a version that could
  // not be read.
  if (!version) return unavailable(UNREADABLE_VERSION)

  const content = decodeGitUtf16Preview(version)
  // Compared with undefined because a file holding nothing but the mark decodes to an empty text,
  // which can be shown.
  if (content === undefined) return unavailable("Git не может показать текстовую версию этого файла")
  return { status: "ready", content }
}
