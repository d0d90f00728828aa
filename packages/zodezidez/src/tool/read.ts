// The tool that shows a file or a directory to the model: text in numbered lines, images and PDFs as they are.
import { basename, dirname, extname, join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import { mimeType } from "@zodezidez/core/util/mime-type"
import { NonNegativeInt } from "@zodezidez/schema/base"
import { Effect, Option, Schema, Stream } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as LSP from "../lsp/lsp.ts"
import * as Instruction from "../session/instruction.ts"
import { isPdfAttachment, sniffAttachmentMime } from "../util/media.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { absolutePath, rulePaths, worktreePath } from "./file/project-path.ts"
import { DEFAULT_READ_LIMIT, lineReader } from "./file/read-lines.ts"
import { directoryResult, fileResult } from "./file/read-page.ts"
import * as Tool from "./tool.ts"

const description = `Reads a file or a directory of the local file system. Returns an error if the path does not exist.

Usage:
- The filePath parameter should be an absolute path.
- By default, up to 2000 lines are returned, from the start of the file.
- The offset parameter is the line number to start from (1-indexed).
- To read later sections, call this tool again with a larger offset.
- Use the grep tool to find specific content in large files or in files with long lines.
- If you are unsure of a path, use the glob tool to look files up by pattern.
- Lines are returned as \`<line>: <content>\`. For example, a file that holds "foo" and a line feed gives "1: foo". Directories are returned one entry per line, without line numbers, and with a trailing \`/\` for subdirectories.
- Lines longer than 2000 characters are cut.
- Call this tool several times in parallel when there are several files to read.
- Avoid many tiny slices (about 30 lines each). Read a larger window instead.
- Images and PDFs are returned as file attachments.`

/**
 * Zero is valid for both numbers: `execute` reads offset 0 as 1, while limit 0 stays and shows no
 * lines. Negative numbers fail here, before anything is touched.
 */
const Parameters = Schema.Struct({
  filePath: Schema.String.annotate({ description: "The absolute path to the file or directory to read" }),
  offset: Schema.optional(
    NonNegativeInt.annotate({ description: "The line number to start reading from (1-indexed)" }),
  ),
  limit: Schema.optional(
    NonNegativeInt.annotate({ description: "The maximum number of lines to read (defaults to 2000)" }),
  ),
})

/**
 * An upper bound: a shorter file gives a shorter sample, and an empty one gives an empty sample.
 */
const SAMPLE_BYTES = 4096
/**
 * Image types outside this set, such as SVG, are not attached but go on to the binary check and
 * may be shown as text.
 */
const SUPPORTED_IMAGE_MIMES: ReadonlySet<string> = new Set(["image/jpeg", "image/png", "image/gif", "image/webp"])
// Attachments travel with every further request of the session.
const MAX_ATTACHMENT_BYTES = 20 * 1024 * 1024

const binaryExtensions = new Set(
  ".zip .tar .gz .exe .dll .so .class .jar .war .7z .doc .docx .xls .xlsx .ppt .pptx .odt .ods .odp .bin .dat .obj .o .a .lib .wasm .pyc .pyo".split(
    " ",
  ),
)

/** Judges by the name and the first bytes. */
export const isBinaryFile = (path: string, sample: Uint8Array) => {
  // Only the last extension counts, so `a.tar.gz` is judged by `.gz`. A listed name is binary
  // whatever the file holds.
  if (binaryExtensions.has(extname(path).toLowerCase())) return true
  // Bytes 9 to 13, which include tab, line feed and carriage return, are normal in text and don't
  // count.
  const control = sample.filter((byte) => byte < 9 || (byte > 13 && byte < 32))
  // One zero byte is enough. Otherwise more than 30% must be control bytes: of 100 bytes, 30 still
  // pass as text and 31 do not. An empty sample is text, since 0 is not greater than 0.
  return control.includes(0) || control.length > sample.length * 0.3
}

const attachmentResult = (mime: string, bytes: Uint8Array) => {
  const output = `${isPdfAttachment(mime) ? "PDF" : "Image"} read successfully`
  // Base64 makes four characters of three bytes, so 20 MiB become about 27 MiB of text.
  const url = `data:${mime};base64,${Buffer.from(bytes).toString("base64")}`
  return {
    output,
    metadata: { preview: output, truncated: false, loaded: [] },
    attachments: [{ type: "file" as const, mime, url }],
  }
}

export const ReadTool = Tool.define(
  "read",
  Effect.gen(function* () {
    const fs = yield* FSUtil.Service
    const instruction = yield* Instruction.Service
    const lsp = yield* LSP.Service
    // The scope in which the tool is built, not that of a call. `warm` forks into it, so its work
    // can go on after a read has returned and is interrupted when this scope closes.
    const scope = yield* Effect.scope

    /** Names what the model may have meant. */
    const miss = Effect.fn("ReadTool.miss")(function* (path: string) {
      const wanted = basename(path).toLowerCase()
      // When the parent folder can't be read either, the list is empty and the plain "File not
      // found" remains.
      const names = yield* Effect.orElseSucceed(fs.readDirectory(dirname(path)), () => [])
      const similar = names.filter((name) => {
        const lower = name.toLowerCase()
        // Holds in both directions: a wanted `readme.md` finds `readme` as well as
        // `old-readme.md`.
        return lower.includes(wanted) || wanted.includes(lower)
      })
      const suggestions = similar.slice(0, 3).map((name) => join(dirname(path), name))
      const hint = suggestions.length > 0 ? `\n\nDid you mean one of these?\n${suggestions.join("\n")}` : ""
      return yield* Tool.fail(`File not found: ${path}${hint}`)
    })

    const list = Effect.fn("ReadTool.list")(function* (path: string) {
      const entries = yield* fs.readDirectoryEntries(path)
      const names = yield* Effect.forEach(
        entries,
        ({ name, type }) => {
          // Only links cost a further lookup, as their entry doesn't say what they lead to.
          const isDirectory = type === "symlink" ? fs.isDir(join(path, name)) : Effect.succeed(type === "directory")
          return Effect.map(isDirectory, (directory) => (directory ? `${name}/` : name))
        },
        { concurrency: "unbounded" },
      )
      // Sorting comes after the slashes are added, so these take part in the comparison. `compare`
      // is bound to its collator and can be passed on by itself.
      return names.toSorted(new Intl.Collator().compare)
    })

    // `Effect.scoped` closes the file as soon as the sample is taken, also when reading fails.
    const readSample = Effect.fn("ReadTool.readSample")(function* (path: string) {
      const file = yield* fs.open(path, { flag: "r" })
      // An empty file gives none instead of an empty array.
      return Option.getOrElse(yield* file.readAlloc(SAMPLE_BYTES), () => new Uint8Array())
    }, Effect.scoped)

    const lines = Effect.fn("ReadTool.lines")(function* (path: string, offset: number, limit: number) {
      const reader = lineReader(offset, limit)
      // The reader decides after each chunk whether it wants more; on false the rest of the file
      // is not streamed.
      yield* Stream.runForEachWhile(fs.stream(path), (chunk) => Effect.sync(() => reader.read(chunk)))
      return reader.end()
    })

    /** The model will probably change the file next. */
    const warm = Effect.fn("ReadTool.warm")((path: string) => Effect.forkIn(lsp.touchFile(path), scope))

    const readFile = Effect.fnUntraced(function* (
      path: string,
      size: number,
      { offset, limit }: { readonly offset: number; readonly limit: number },
      context: Tool.ToolContext,
    ) {
      const sample = yield* readSample(path)
      const mime = sniffAttachmentMime(sample, mimeType(path))
      // This has to come before the binary check, which the zero bytes common in images would
      // fail.
      if (SUPPORTED_IMAGE_MIMES.has(mime) || isPdfAttachment(mime)) {
        // Uses the size from `stat`, so a file over the limit is turned down before its content is
        // loaded.
        if (size > MAX_ATTACHMENT_BYTES) {
          const megabytes = (size / 1024 / 1024).toFixed(1)
          return yield* Tool.fail(`Cannot read ${path}: it has ${megabytes} MiB, and images and PDFs may have 20 MiB`)
        }
        return attachmentResult(mime, yield* fs.readFile(path))
      }
      if (isBinaryFile(path, sample)) return yield* Tool.fail(`Cannot read binary file: ${path}`)
      const window = yield* lines(path, offset, limit)
      // Offset 1 in an empty file is the normal first read and passes with 0 lines. Offset 3 in a
      // file of one line fails, as 1 is less than 3.
      if (window.count < offset && !(window.count === 0 && offset === 1)) {
        return yield* Tool.fail(`Offset ${offset} is out of range for this file (${window.count} lines)`)
      }
      // Reached only by text that will be shown. The work is forked, so the result doesn't wait
      // for a language server.
      yield* warm(path)
      // Instructions count as given from here on, so this comes last.
      return fileResult(path, window, yield* instruction.resolve(context.messages, path, context.messageID))
    })

    const execute = Effect.fn("ReadTool.execute")(function* (
      { filePath, offset, limit = DEFAULT_READ_LIMIT }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      const instance = yield* InstanceState.context
      const path = absolutePath(instance, filePath)
      const title = worktreePath(instance, path)
      // Only a missing path becomes undefined; other errors fail the call. The miss is not
      // reported yet, because `miss` names neighbouring files and must wait for the permission
      // below.
      const info = yield* Effect.catchIf(
        fs.stat(path),
        (error) => FSUtil.hasReason(error, "NotFound"),
        () => Effect.undefined,
      )
      const kind = info?.type === "Directory" ? "directory" : "file"
      yield* assertExternalDirectory(context, path, { kind, bypass: context.extra?.bypassCwdCheck, reads: true })
      // A rejection here would be a defect, not a failure that callers can handle.
      const patterns = yield* Effect.promise(() => rulePaths(instance, path))
      yield* context.ask({ permission: "read", patterns, always: ["*"], metadata: {} })

      if (!info) return yield* miss(path)
      // `||` also turns 0 into 1. The default for `limit` replaces only undefined, so a limit of 0
      // survives.
      const window = { offset: offset || 1, limit }
      if (info.type === "Directory") {
        // The whole directory is read and sorted first, then cut to the window, which keeps pages
        // consistent while the directory doesn't change.
        return { title, ...directoryResult(path, yield* list(path), window.offset, window.limit) }
      }
      // Reading from a pipe or a device may never end.
      if (info.type !== "File") return yield* Tool.fail(`Not a regular file: ${path}`)
      return { title, ...(yield* readFile(path, Number(info.size), window, context)) }
    })

    return { description, parameters: Parameters, execute }
  }),
)
