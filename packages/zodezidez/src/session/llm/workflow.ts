// GitLab's workflow models run the agent's steps on GitLab's side and call back to run tools and to ask for approval.
// They are told of a call by members that are set on the model object.
import { errorMessage } from "@zodezidez/core/util/error-format"
import { own } from "@zodezidez/core/util/merge"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { lastWords } from "@zodezidez/core/util/rule-limits"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ToolSet } from "ai"
import { Effect } from "effect"
import * as EffectBridge from "../../effect/bridge.ts"
import type * as Permission from "../../permission/index.ts"
import { about, merge } from "../../permission/rules.ts"
import type { StreamInput } from "./input.ts"
import type { Prepared } from "./request.ts"

interface Approval {
  readonly name: string
  /** As JSON. */
  readonly args: string
}

/**
 * `result` is present even on failure, as an empty string beside `error`.
 */
interface ToolAnswer {
  readonly result: string
  readonly error?: string
  readonly metadata?: unknown
  readonly title?: unknown
}

/**
 * `connect` fills in the members; `sessionPreapprovedTools` is replaced by a longer list after
 * each approval that was asked for and granted.
 */
export interface WorkflowModel {
  sessionID?: string
  systemPrompt?: string
  toolExecutor?: (name: string, args: string, requestID: string) => Promise<ToolAnswer>
  sessionPreapprovedTools?: Array<string>
  approvalHandler?: (tools: ReadonlyArray<Approval>) => Promise<{ readonly approved: boolean }>
}

const toolExecutor =
  (tools: ToolSet, { messages }: StreamInput, abortSignal: AbortSignal): NonNullable<WorkflowModel["toolExecutor"]> =>
  async (name, args, toolCallId) => {
    // A tool without an `execute` of its own gets the same answer as a name that is not there.
    const execute = own(tools, name)?.execute
    if (!execute) return { result: "", error: `Unknown tool: ${name}` }
    try {
      // Parsing happens inside the `try`, so malformed arguments come back as an `error` like a
      // tool's own failure, instead of rejecting the promise.
      const result: unknown = await execute(JSON.parse(args), { toolCallId, messages: [...messages], abortSignal })
      if (typeof result === "string") return { result }
      // `JSON.stringify` gives undefined for an undefined result, hence the empty string.
      if (!isRecord(result)) return { result: JSON.stringify(result) ?? "" }
      const { output, metadata, title } = result
      // `{ output: "ok", title: "List" }` answers with `ok` and the title; a record whose `output`
      // is no string is sent whole, as JSON.
      return { result: typeof output === "string" ? output : JSON.stringify(result), metadata, title }
    } catch (error) {
      return { result: "", error: errorMessage(error) }
    }
  }

/**
 * A call of `run` with `{"title":"ls"}` becomes `run: ls`. An empty `title` does not fall back to
 * the argument `name`, because `??` skips only null and undefined; the tool's bare name is used
 * then.
 */
const patternOf = ({ name, args }: Approval) => {
  const parsed = parseRecord(args)
  const title = parsed?.title ?? parsed?.name
  return title ? `${name}: ${title}` : name
}

export const connect = Effect.fnUntraced(function* (
  model: WorkflowModel,
  input: StreamInput,
  { system, tools }: Prepared,
  permission: Permission.Interface,
  abort: AbortSignal,
) {
  const { sessionID } = input
  const { promise } = yield* EffectBridge.make()
  const rules = merge(input.agent.permission, input.permission ?? [])
  const asks = (name: string) => lastWords(about(name, rules)).some(({ action }) => action === "ask")
  // Lives as long as this connection: another `connect` starts with an empty set and a newly
  // computed list of preapproved tools.
  const approved = new Set<string>()

  model.sessionID = sessionID
  model.systemPrompt = system.join("\n")
  model.toolExecutor = toolExecutor(tools, input, abort)
  model.sessionPreapprovedTools = Object.keys(tools).filter((name) => !asks(name))
  model.approvalHandler = async (asked) => {
    const names = asked.map(({ name }) => name)
    // One name that is not yet approved brings up the question for the whole batch; an empty batch
    // passes without one.
    if (names.every((name) => approved.has(name))) return { approved: true }
    // Two calls with the same name and title make one pattern, while `metadata` still lists both.
    const patterns = [...new Set(asked.map(patternOf))]
    const question = { sessionID, permission: "workflow_tool_approval", patterns, always: patterns }
    const ask = permission.ask({ ...question, metadata: { tools: asked }, ruleset: [] }, abort)
    // Rejected, denied or withdrawn: all that the workflow needs to know is that it may not go on.
    if ((await promise(Effect.exit(ask)))._tag === "Failure") return { approved: false }
    // Names are remembered, not patterns: after a yes to `run: ls`, a later `run` with other
    // arguments passes without a question.
    for (const name of names) approved.add(name)
    model.sessionPreapprovedTools = [...new Set([...(model.sessionPreapprovedTools ?? []), ...names])]
    return { approved: true }
  }
})
