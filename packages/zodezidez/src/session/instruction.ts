// The files with which users steer the agent: those of the project and of the user go into the system prompt, and those
// of a subdirectory come along when a file in it is read.
import { basename, dirname, isAbsolute, join, resolve as toAbsolute } from "node:path"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { Flag } from "@zodezidez/core/flag/flag"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import { withTransientReadRetry } from "@zodezidez/core/util/effect-http-client"
import { ancestors, contains, expandHome } from "@zodezidez/core/util/path"
import { leavesProject } from "@zodezidez/core/util/real-path"
import type { MessageID, WithParts } from "@zodezidez/schema/v1/session"
import { Context, Effect, Layer, Option } from "effect"
import { HttpClient } from "effect/http"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"

export interface Loaded {
  readonly filepath: string
  /** The file's text below a line that names the file. */
  readonly content: string
}

/** What can't be found, read or fetched is left out. Configuration that can't be read is a defect. */
export interface Interface {
  /** The absolute paths of the files for the system prompt, each once and in their order there. */
  readonly systemPaths: () => Effect.Effect<ReadonlySet<string>>
  /** The texts for the system prompt: those of the files, then those of web addresses. */
  readonly system: () => Effect.Effect<ReadonlyArray<string>>
  /** The instruction file that lies directly in a directory. */
  readonly find: (directory: string) => Effect.Effect<string | undefined>
  /**
   * The instructions for a file that is read on behalf of a message: those between the file and the instance's
   * directory that neither the system prompt nor the history holds, nearest first. Each is given once for a message.
   */
  readonly resolve: (
    messages: ReadonlyArray<WithParts>,
    filepath: string,
    messageID: MessageID,
  ) => Effect.Effect<ReadonlyArray<Loaded>>
  /** Forgets what was given for a message. */
  readonly clear: (messageID: MessageID) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Instruction") {}

const isAddress = (entry: string) => /^https?:\/\//.test(entry)

const block = (source: string, text: string) => `Instructions from: ${source}\n${text}`

/** The instruction files that earlier reads of the history have brought along, unless their output was pruned. */
export const extract = (messages: ReadonlyArray<WithParts>): ReadonlySet<string> => {
  const paths = new Set<string>()
  for (const part of messages.flatMap(({ parts }) => parts)) {
    if (part.type !== "tool" || part.tool !== "read") continue
    if (part.state.status !== "completed" || part.state.time.compacted) continue
    const { loaded } = part.state.metadata
    if (!Array.isArray(loaded)) continue
    for (const path of loaded) if (typeof path === "string") paths.add(path)
  }
  return paths
}
export const loaded = extract

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const fs = yield* FSUtil.Service
  const user = yield* Global.Service
  const http = HttpClient.filterStatusOk(withTransientReadRetry(yield* HttpClient.HttpClient))
  const { disableClaudeCodePrompt } = yield* RuntimeFlags.Service

  const claude = disableClaudeCodePrompt ? [] : ["CLAUDE.md"]
  const names = ["AGENTS.md", ...claude, "CONTEXT.md"]
  const userCandidates = [join(user.config, "AGENTS.md"), ...claude.map((name) => join(user.home, ".claude", name))]

  /** What `resolve` has given out, by message. */
  const claims = yield* InstanceState.make(() => Effect.sync(() => new Map<MessageID, Set<string>>()))

  const first = (paths: ReadonlyArray<string>, fits: (path: string) => Effect.Effect<boolean>) =>
    Effect.map(Effect.findFirst(paths, fits), Option.getOrUndefined)
  /** These files go to the model unasked, so a link in a cloned project must not name one of the user's. */
  const isProjectFile = Effect.fnUntraced(function* (path: string) {
    if (!(yield* fs.existsSafe(path))) return false
    const instance = yield* InstanceState.context
    if ((yield* FSUtil.withoutForeign([path], instance.directory)).length === 0) return false
    if (!(yield* Effect.promise(() => leavesProject(path, instance)))) return true
    yield* Effect.logWarning("left out instructions that lie outside the project", { path })
    return false
  })
  const read = (path: string) =>
    Effect.catch(fs.readFileString(path), ({ message }) =>
      Effect.as(Effect.logWarning("failed to read instructions", { path, error: message }), ""),
    )
  const fetch = (address: string) =>
    http.get(address).pipe(
      Effect.flatMap(({ text }) => text),
      Effect.timeout("5 seconds"),
      Effect.orElseSucceed(() => ""),
    )

  /** In a stable order, so that the system prompt stays the same from step to step. */
  const matches = Effect.fnUntraced(function* (pattern: string, cwd: string, dot: boolean) {
    const named = toAbsolute(cwd, pattern)
    // Such as "C++(17).md", which as a pattern means other names.
    if (yield* fs.isFile(named)) return [named]
    const found = fs.glob(pattern, { cwd, absolute: true, dot, include: "file" })
    return (yield* Effect.orElseSucceed(found, (): Array<string> => [])).sort()
  })

  /** The project's own files: all those that bear the first name of which there is one. */
  const projectFiles = Effect.fnUntraced(function* (directories: ReadonlyArray<string>) {
    for (const name of names) {
      const found = yield* Effect.filter(
        directories.map((directory) => join(directory, name)),
        isProjectFile,
      )
      if (found.length > 0) return found
    }
    return []
  })

  /** In the first directory, or above it in the others. */
  const configuredFiles = Effect.fnUntraced(function* (entry: string, directories: ReadonlyArray<string>) {
    const pattern = expandHome(entry, user.home)
    if (isAbsolute(pattern)) return yield* matches(basename(pattern), dirname(pattern), false)
    const found = yield* Effect.forEach(directories, (directory) => matches(pattern, directory, true))
    return yield* FSUtil.withoutForeign(found.flat(), directories[0]!)
  })

  const systemPaths = Effect.fn("Instruction.systemPaths")(function* () {
    const { directory, worktree } = yield* InstanceState.context
    const { instructions = [] } = yield* config.get()
    const ignoresProject = Flag.ZODEZIDEZ_DISABLE_PROJECT_CONFIG
    const upwards = [...ancestors(directory, worktree)]
    const own = yield* first(userCandidates, fs.existsSafe)
    const project = ignoresProject ? [] : yield* projectFiles(upwards)
    const configured = yield* Effect.forEach(
      instructions.filter((entry) => !isAddress(entry)),
      (entry) => configuredFiles(entry, ignoresProject ? [user.config] : upwards),
    )
    return new Set([...(own ? [own] : []), ...project, ...configured.flat()].map((path) => toAbsolute(path)))
  })

  const find = Effect.fn("Instruction.find")((directory: string) =>
    first(
      names.map((name) => toAbsolute(directory, name)),
      isProjectFile,
    ),
  )

  return Service.of({
    systemPaths,
    find,

    system: Effect.fn("Instruction.system")(function* () {
      const paths = [...(yield* systemPaths())]
      const addresses = ((yield* config.get()).instructions ?? []).filter(isAddress)
      const [files, pages] = yield* Effect.all(
        [Effect.forEach(paths, read, { concurrency: 8 }), Effect.forEach(addresses, fetch, { concurrency: 4 })],
        { concurrency: 2 },
      )
      const texts = [...files, ...pages]
      return [...paths, ...addresses].flatMap((source, index) => (texts[index] ? block(source, texts[index]) : []))
    }),

    resolve: Effect.fn("Instruction.resolve")(function* (messages, filepath, messageID) {
      const root = toAbsolute(yield* InstanceState.directory)
      const target = toAbsolute(filepath)
      const known = new Set([target, ...(yield* systemPaths()), ...extract(messages)])
      const claimed = yield* InstanceState.get(claims)

      const found: Array<Loaded> = []
      for (const directory of ancestors(dirname(target), root)) {
        if (directory === root || !contains(root, directory)) break
        const path = yield* find(directory)
        if (!path || known.has(path)) continue
        const given = claimed.get(messageID) ?? new Set()
        if (given.has(path)) continue
        // Claimed before it is read: another read of the same message may be under way.
        claimed.set(messageID, given.add(path))
        const text = yield* read(path)
        if (text) found.push({ filepath: path, content: block(path, text) })
      }
      return found
    }),

    clear: Effect.fn("Instruction.clear")((messageID) =>
      InstanceState.use(claims, (claimed) => void claimed.delete(messageID)),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, FSUtil.node, Global.node, Platform.httpClient, RuntimeFlags.node],
})
export const use = serviceUse(Service)
