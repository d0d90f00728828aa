// Turns a part of a prompt into what is stored of it. Files and resources that it refers to are read here and now, so
// that every later step finds their contents in the message.

import { fileURLToPath } from "node:url"
import * as FSUtil from "@zodezidez/core/fs-util"
import { unfollowed } from "@zodezidez/core/snapshot/step-changes"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { isRecord } from "@zodezidez/llm/utils/record"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import type * as Agent from "../../agent/agent.ts"
import * as LSP from "../../lsp/lsp.ts"
import * as MCP from "../../mcp/index.ts"
import * as Permission from "../../permission/index.ts"
import * as Provider from "../../provider/provider.ts"
import * as ToolRegistry from "../../tool/registry.ts"
import type { ToolContext } from "../../tool/tool.ts"
import * as Truncate from "../../tool/truncate.ts"
import type { PartInput } from "../prompt-input.ts"
import type { NewPart } from "../session.ts"
import { fromBlob } from "../tools/mcp-content.ts"
import { attempt } from "./attempt.ts"
import type { Choice } from "./choice.ts"

/** The message that the parts are for. */
export interface Target {
  readonly message: V1.User
  readonly agent: Agent.Info
  /**
   * The rules under which files are read, as they are at that moment. Without them the user has named the files, and
   * nobody needs to be asked whether they may be read.
   */
  readonly rules?: Effect.Effect<Permission.Rules> | undefined
  /** For the contents of all files. */
  readonly room: Truncate.Room
}

type FileInput = Extract<PartInput, { readonly type: "file" }>
type Parts = ReadonlyArray<NewPart>

/**
 * Texts made by the engine are marked synthetic, which sets them apart from the user's own words
 * wherever a history is searched for those.
 */
const note = (text: string): NewPart => ({ type: "text", synthetic: true, text })
const calledRead = (input: { readonly filePath?: string | undefined }) =>
  note(`Called the Read tool with the following input: ${JSON.stringify(input)}`)

const DIRECTORY = "application/x-directory"

/**
 * Takes what follows the first comma of a data address. Only the part before it is searched for
 * ";base64", so the same characters in the content don't matter; "data:text/plain,a%20b" gives "a
 * b". Without a comma the text is empty.
 */
const dataText = (url: string) => {
  const comma = url.indexOf(",")
  if (comma < 0) return ""
  const content = url.slice(comma + 1)
  return url.slice(0, comma).includes(";base64")
    ? Buffer.from(content, "base64").toString()
    : decodeURIComponent(content)
}

/** The texts and attachments of an MCP resource. */
const resourceParts = (contents: unknown, { mime, filename }: FileInput, uri: string) =>
  [contents]
    .flat()
    .filter(isRecord)
    .flatMap((item): Parts => {
      // Text wins where an item has both. An empty text falls through to the blob, and an item
      // with neither adds nothing.
      if (typeof item.text === "string" && item.text) return [note(item.text)]
      if (typeof item.blob !== "string" || !item.blob) return []
      // An item's own type and address come first, and the prompt's part fills in where they are
      // missing. The type decides in fromBlob whether the bytes are attached or just noted.
      const type = typeof item.mimeType === "string" ? item.mimeType : mime
      const name = typeof item.uri === "string" ? item.uri : filename
      const { texts, attachments } = fromBlob(name || uri, type, item.blob)
      return [...texts.map(note), ...attachments]
    })

/** Lines count from 1 here. Without an end everything from the offset on is wanted. */
export const lineRange = (start: number, end: number | undefined) => {
  const offset = Math.max(start, 1)
  return end && end >= offset ? { offset, limit: end - (offset - 1) } : { offset }
}

const integer = (text: string | null) => {
  const value = Number.parseInt(text ?? "", 10)
  // A missing or unreadable number becomes undefined, which keeps it apart from a real 0.
  return Number.isNaN(value) ? undefined : value
}

/**
 * Needs only announce from the choice, to tell the session of files that can't be read. The
 * returned function maps one part to a list, in which a file usually becomes a note of the call,
 * its contents and the part itself.
 */
export const make = Effect.fnUntraced(function* ({ announce }: Choice) {
  const fs = yield* FSUtil.Service
  const lsp = yield* LSP.Service
  const mcp = yield* MCP.Service
  const permissions = yield* Permission.Service
  const providers = yield* Provider.Service
  const registry = yield* ToolRegistry.Service
  const truncate = yield* Truncate.Service

  /** A text of the prompt, as much of it as the model's context has room for. */
  const fit = (part: NewPart, { room }: Target) =>
    part.type === "text"
      ? Effect.map(truncate.fit({ output: part.text, metadata: {} }, room), ({ output }) => note(output))
      : Effect.succeed(part)

  const readResource = Effect.fnUntraced(function* (
    part: FileInput,
    { clientName, uri }: V1.ResourceSource,
    target: Target,
  ) {
    const { mime, filename } = part
    yield* Effect.logInfo("mcp resource", { clientName, uri, mime })
    const resource = yield* mcp.readResource(clientName, uri)
    // A missing resource is a defect and ends the whole prompt, whereas a local file that the read
    // tool fails on leaves a note and lets the prompt go on.
    if (!resource) return yield* Effect.die(new Error(`Resource not found: ${clientName}/${uri}`))
    // Contents are fitted one after another in the order of the resource. Attachments pass through
    // fit unchanged, since only texts are cut.
    const contents = yield* Effect.forEach(resourceParts(resource.contents, part, uri), (each) => fit(each, target))
    return [note(`Reading MCP resource: ${filename} (${uri})`), ...contents]
  })

  /** Calls the read tool as the model would. */
  const execRead = (args: object, extra: ToolContext["extra"], { message, rules }: Target) =>
    attempt((abort) =>
      Effect.flatMap(registry.named(), ({ read }) =>
        read.execute(args, {
          sessionID: message.sessionID,
          messageID: message.id,
          agent: message.agent,
          abort,
          messages: [],
          extra: { bypassCwdCheck: !rules, ...extra },
          // No running call is stored for this read, so there is nothing on which its progress
          // could be shown.
          metadata: () => Effect.void,
          changes: unfollowed,
          ask: (request) =>
            rules
              ? Effect.flatMap(rules, (current) =>
                  permissions.ask({ ...request, sessionID: message.sessionID, ...current }, abort),
                )
              : Effect.void,
        }),
      ),
    )

  /** One line stands for the symbol that begins there. */
  const endOfSymbol = Effect.fnUntraced(function* (url: URL, line: number) {
    // The range of lines is in the query of the address. It is removed from a copy, so that the
    // language server is asked about the plain file and the caller's address stays intact.
    const document = new URL(url)
    document.search = ""
    // Any failure of the language server, defects included, counts as having no symbols. The range
    // is then just the single line.
    const symbols = yield* Effect.catchCause(lsp.documentSymbol(document.href), () => Effect.succeed([]))
    // Symbols come in two shapes: some carry their range directly, others inside a location.
    const ranges = symbols.map((symbol) => ("range" in symbol ? symbol.range : symbol.location.range))
    return ranges.find(({ start }) => start.line === line && line !== 0)?.end.line ?? line
  })

  const wantedLines = Effect.fnUntraced(function* (url: URL) {
    const start = integer(url.searchParams.get("start"))
    // Without a start the whole file is wanted, even if an end is given. A start of 0 does count,
    // and lineRange moves it to 1.
    if (start === undefined) return {}
    const end = integer(url.searchParams.get("end"))
    return lineRange(start, end === start ? yield* endOfSymbol(url, start) : end)
  })

  const readLocal = Effect.fnUntraced(function* (part: FileInput, target: Target) {
    const url = new URL(part.url)
    const filePath = fileURLToPath(url)
    // What is on disk overrules the claimed type for directories only; for a file the type given
    // in the prompt is believed.
    const mime = (yield* fs.isDir(filePath)) ? DIRECTORY : part.mime
    yield* Effect.logInfo("file", { mime })
    const { message, rules } = target
    // What the model has asked for goes through the tool, which asks.
    if (mime !== "text/plain" && mime !== DIRECTORY && !rules) {
      // Such files are stored whole as a data address, so later steps don't need the file any
      // more. This happens outside the catch below, so a file that can't be read here ends the
      // prompt as a defect.
      const content = Buffer.from(yield* Effect.orDie(fs.readFile(filePath))).toString("base64")
      return [calledRead({ filePath }), { ...part, url: `data:${mime};base64,${content}` }]
    }

    // Line ranges make no sense for a directory, so the query of its address is ignored.
    const args = { filePath, ...(mime !== DIRECTORY && (yield* wantedLines(url))) }
    // Looking up the model, the read itself and the cut lie in one effect, so a failure of any of
    // them ends in the same note below.
    const read = Effect.gen(function* () {
      const { providerID, modelID } = message.model
      const extra = mime === DIRECTORY ? {} : { model: yield* providers.getModel(providerID, modelID) }
      const { output, attachments = [] } = yield* truncate.fit(yield* execRead(args, extra, target), target.room)
      const files = attachments.map((file) => ({ ...file, filename: file.filename ?? part.filename }))
      // Attachments that the tool returns replace the part of the prompt. Otherwise the part is
      // kept with the type found above, so a directory sent as text/plain is stored as a
      // directory.
      return [calledRead(args), note(output), ...(files.length > 0 ? files : [{ ...part, mime }])]
    })
    // Catches failures but not defects. The prompt goes on without the file part, the model reads
    // the reason in a note, and the user hears of it through announce.
    return yield* Effect.catch(
      read,
      Effect.fnUntraced(function* (error) {
        const reason = errorMessage(error)
        yield* Effect.logError(`failed to read ${mime === DIRECTORY ? "directory" : "file"}`, {
          error: reason,
          path: filePath,
        })
        yield* announce(message.sessionID, reason)
        const failed = note(`Read tool failed to read ${filePath} with the following error: ${reason}`)
        return mime === DIRECTORY ? [failed] : [calledRead(args), failed]
      }),
    )
  })

  /** The user has chosen a subagent. */
  const mention = (part: Extract<PartInput, { readonly type: "agent" }>, { agent }: Target) => {
    // Asks the rules of the agent that gets the prompt, not those of the subagent. Only a plain
    // "deny" adds the sentence that keeps the model from believing the subagent can't be called.
    const { action } = Permission.evaluate("task", part.name, agent.permission)
    const hint = action === "deny" ? " . Invoked by user; guaranteed to exist." : ""
    const task = " Use the above message and context to generate a prompt and call the task tool with subagent: "
    return [part, note(task + part.name + hint)]
  }

  return Effect.fn("SessionPrompt.resolveUserPart")(function* (
    part: PartInput,
    target: Target,
  ): Effect.fn.Return<Parts> {
    if (part.type === "agent") return mention(part, target)
    if (part.type !== "file") return [part]
    // The source is looked at before the address, since a resource may have an address of any
    // scheme.
    if (part.source?.type === "resource") return yield* readResource(part, part.source, target)
    if (part.url.startsWith("file:")) return yield* readLocal(part, target)
    // Images in data addresses and files at remote addresses are passed on untouched. Only plain
    // text in a data address is unpacked.
    if (!part.url.startsWith("data:") || part.mime !== "text/plain") return [part]
    // The pasted text is presented as if the read tool had returned it, cut to the room that is
    // left. The part itself stays last and keeps the full text.
    return [calledRead({ filePath: part.filename }), yield* fit(note(dataText(part.url)), target), part]
  })
})
