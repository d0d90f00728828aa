// Stands between a script and the host's tools: it finds a tool by its path, checks what goes in and what comes out,
// counts the calls and tells the host of them.
import { Cause, Clock, Effect } from "effect"
import { copyIn, copyOut } from "./data-boundary.ts"
import { LimitError } from "./sizes.ts"
import { type Definition, type HostFunction, isDefinition, type Tools } from "./tool.ts"
import { ToolError, ToolRuntimeError, toolError } from "./tool-error.ts"
import { type SearchEntry, searchIndex } from "./tool-runtime/catalog.ts"
import { instructions } from "./tool-runtime/instructions.ts"
import { makeSearchTool, reservedNamespace } from "./tool-runtime/search.ts"
import { decodeInput, decodeOutput } from "./tool-schema.ts"
import { isBlockedMember } from "./values.ts"

/**
 * In the units of `estimateTokens`, about one for every four characters.
 */
export const defaultCatalogBudget = 2000

export interface ToolCallStart {
  /**
   * The place of the call in `calls`, from 0.
   */
  readonly index: number
  readonly name: string
  /**
   * What the tool receives: for a definition the decoded input, for a bare function the list of
   * arguments.
   */
  readonly input: unknown
}

export interface ToolCallEnd extends ToolCallStart {
  readonly durationMs: number
  readonly outcome: "success" | "failure"
  /**
   * Set for a failure only.
   */
  readonly message?: string
}

/**
 * The hooks run as part of the call, which waits for them. By their type they cannot fail.
 */
export interface Hooks {
  readonly onToolCallStart?: ((call: ToolCallStart) => Effect.Effect<void>) | undefined
  /** Not told of a call that was interrupted. */
  readonly onToolCallEnd?: ((call: ToolCallEnd) => Effect.Effect<void>) | undefined
}

export interface CodeModeToolRuntime {
  /** The calls admitted so far. */
  readonly calls: ReadonlyArray<{ readonly name: string }>
  /**
   * Throws for an unknown path instead of giving an empty list. The empty path lists the
   * namespaces, the reserved one included.
   */
  readonly keys: (path: ReadonlyArray<string>) => Array<string>
  /** Copies the arguments at once: the script may change them while the call waits for its turn. */
  readonly invoke: (path: ReadonlyArray<string>, args: ReadonlyArray<unknown>) => Effect.Effect<unknown, Error>
}

/**
 * Only the top level matters: `make` puts its own entry under this name and would replace the
 * host's.
 */
export const assertValidTools = (tools: Tools) => {
  if (Object.hasOwn(tools, reservedNamespace)) {
    throw new Error(`Tool namespace '${reservedNamespace}' is reserved for CodeMode discovery tools.`)
  }
}

/**
 * A budget of 0 is valid and shows no signatures at all. The index is returned as well, since
 * `make` needs it for the search tool.
 */
export const prepare = (tools: Tools, catalogBudget = defaultCatalogBudget) => {
  if (!Number.isSafeInteger(catalogBudget) || catalogBudget < 0) {
    throw new RangeError("discovery.catalogBudget must be a non-negative safe integer")
  }
  const index = searchIndex(tools)
  const catalog = index.map(({ description }) => description)
  return { catalog, instructions: instructions(index, catalogBudget), searchIndex: index }
}

type Callable = Definition | HostFunction

/**
 * Tells the leaves of the tree from its namespaces, which are objects too.
 */
const isCallable = (member: Tools[string]): member is Callable => typeof member === "function" || isDefinition(member)

const memberAt = (tree: Tools, path: ReadonlyArray<string>) => {
  let member: Tools[string] = tree
  for (const name of path) {
    // Only own members count, so inherited ones such as `constructor` are not found. The test for
    // a callable comes before the lookup, because a function has own properties like `name` that a
    // path could otherwise step into.
    if (isBlockedMember(name) || isCallable(member) || !Object.hasOwn(member, name)) return undefined
    member = member[name]!
  }
  return member
}

const namespaceKeys = (tree: Tools, path: ReadonlyArray<string>) => {
  const member = memberAt(tree, path)
  // A tool exists but has no members, so it gives an empty list where an unknown path throws.
  if (member) return isCallable(member) ? [] : Object.keys(member)
  throw new ToolRuntimeError("UnknownTool", `Unknown tool namespace '${path.join(".")}'.`, [
    "Object.keys(tools) lists the available namespaces; tools.$codemode.search({ query }) finds described tools.",
  ])
}

/**
 * Keeps apart a path that leads nowhere and one that ends at a namespace, as `tools.a({})` does.
 */
const resolve = (tree: Tools, path: ReadonlyArray<string>, name: string) => {
  const member = memberAt(tree, path)
  if (!member) {
    throw new ToolRuntimeError("UnknownTool", `Unknown tool '${name}'.`, [
      "Use tools.$codemode.search({ query }) to find available described tools.",
    ])
  }
  if (!isCallable(member)) throw new ToolRuntimeError("UnknownTool", `Tool '${name}' is not callable.`)
  return member
}

const inputOf = (tool: Callable, name: string, args: ReadonlyArray<unknown>) => {
  // A bare function has no schema, so any number of arguments goes through.
  if (!isDefinition(tool)) return args
  if (args.length !== 1) {
    throw new ToolRuntimeError("InvalidToolInput", `Tool '${name}' expects exactly one input object.`)
  }
  try {
    return decodeInput(tool, args[0])
  } catch (error) {
    // The reason is passed on here, as it concerns what the script itself sent. The output check
    // in `run` withholds it.
    throw new ToolRuntimeError("InvalidToolInput", `Invalid input for tool '${name}': ${(error as Error).message}`)
  }
}

/** What else goes wrong in a tool may tell of the host, and is not for the script to read. */
const runHost = (start: () => Effect.Effect<unknown, unknown>) =>
  Effect.catchCause(Effect.suspend(start), (cause) => {
    // Kept as an interruption. As a tool failure, the script could catch it and carry on after it
    // was cancelled.
    if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
    const error = Cause.squash(cause)
    // A ToolError goes to the script with its own message. Other errors, thrown ones included,
    // become a fixed message and are kept as its cause.
    return Effect.fail(error instanceof ToolError ? error : toolError("Tool execution failed", error))
  })

/**
 * Carries out an admitted call: the host's part first, then the decoding of its result and the
 * copy into the script's world.
 */
const run = (tool: Callable, name: string, input: unknown) =>
  Effect.flatMap(
    runHost(() => (isDefinition(tool) ? tool.run(input) : tool(...(input as Array<unknown>)))),
    (raw) =>
      Effect.try({
        try: () => copyIn(isDefinition(tool) ? decodeOutput(tool, raw) : raw, `Result from tool '${name}'`),
        // A LimitError keeps its kind. The rest become one general message, which does not quote
        // the tool's output.
        catch: (error) =>
          error instanceof LimitError
            ? error
            : new ToolRuntimeError("InvalidToolOutput", `Invalid output from tool '${name}'.`),
      }),
  )

/** For one run of a script. */
export const make = (
  tools: Tools,
  maxToolCalls: number | undefined,
  index: ReadonlyArray<SearchEntry>,
  { onToolCallStart, onToolCallEnd }: Hooks = {},
): CodeModeToolRuntime => {
  // A new top level, so the host's own object stays as it was. Placed in the tree, the search is
  // found, checked and counted like any other tool.
  const tree = { ...tools, [reservedNamespace]: { search: makeSearchTool(index) } }
  // Handed out as it is, so `calls` on the runtime grows during the run.
  const calls: Array<{ readonly name: string }> = []

  // The order decides what counts: an unknown tool or a bad input throws before a place is taken.
  // Nothing can run between the comparison and the push, so two calls cannot both take the last
  // place. With a limit of 2, the third valid call finds a length of 2 and is refused.
  const admit = (path: ReadonlyArray<string>, name: string, args: ReadonlyArray<unknown>) => {
    const tool = resolve(tree, path, name)
    const input = inputOf(tool, name, args)
    if (maxToolCalls !== undefined && calls.length >= maxToolCalls) {
      throw new ToolRuntimeError("ToolCallLimitExceeded", `Execution exceeded its tool-call limit of ${maxToolCalls}.`)
    }
    // `push` returns the new length, so the first call gets 1 - 1 = 0.
    return { tool, call: { index: calls.push({ name }) - 1, name, input } }
  }

  const perform = Effect.fnUntraced(function* (path: ReadonlyArray<string>, name: string, args: Array<unknown>) {
    const { tool, call } = yield* Effect.try({ try: () => admit(path, name, args), catch: (error) => error as Error })
    if (onToolCallStart) yield* onToolCallStart(call)
    // Read after the start hook, so that the time the hook takes is not part of the duration.
    const start = yield* Clock.currentTimeMillis
    // Without an end hook the optional call gives `undefined`, and `Effect.void` takes its place.
    const report = (end: Pick<ToolCallEnd, "outcome" | "message">) =>
      Effect.flatMap(
        Clock.currentTimeMillis,
        (now) => onToolCallEnd?.({ ...call, durationMs: now - start, ...end }) ?? Effect.void,
      )
    // Covers the host's work and the check of its result, so an invalid output is reported as a
    // failure. An interruption is neither a failure nor a success here, so nothing is reported for
    // it.
    return yield* run(tool, name, call.input).pipe(
      Effect.tapError(({ message }) => report({ outcome: "failure", message })),
      Effect.tap(() => report({ outcome: "success" })),
    )
  })

  const invoke: CodeModeToolRuntime["invoke"] = (path, args) => {
    const name = path.join(".")
    try {
      const copies = args.map((value) => copyOut(copyIn(value, `Arguments for tool '${name}'`)))
      // Only the copying is done by now. Finding the tool, checking the input and counting wait
      // until the effect runs, so a call that never gets its turn is never counted.
      return Effect.suspend(() => perform(path, name, copies))
    } catch (error) {
      // Becomes a failed call, which the script meets where it awaits it. Other errors, such as a
      // LimitError, are thrown at the call itself.
      if (error instanceof ToolRuntimeError) return Effect.fail(error)
      throw error
    }
  }

  return { calls, keys: (path) => namespaceKeys(tree, path), invoke }
}
