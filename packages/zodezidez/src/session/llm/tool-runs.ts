// Keeps the tools that the SDK runs in step with the one who reads the call's stream. The SDK reads ahead: without this
// a tool could run before the reader has seen its call, and its result would be lost when the provider breaks off.
import { promiseTry } from "@zodezidez/core/util/promise-try"
import type { TextStreamPart, ToolSet } from "ai"
import { untilAborted } from "../../util/until-aborted.ts"

type Part = TextStreamPart<ToolSet>
type Execute = NonNullable<ToolSet[string]["execute"]>

/** The same tools with another `execute`. Those that the provider runs have none. */
export const mapExecute = (tools: ToolSet, change: (execute: Execute, name: string) => Execute): ToolSet =>
  Object.fromEntries(
    Object.entries(tools).map(([name, tool]) => [
      name,
      tool.execute ? { ...tool, execute: change(tool.execute, name) } : tool,
    ]),
  )

interface Call {
  /** The reader has dealt with the call. */
  readonly seen: PromiseWithResolvers<void>
  /** The result as a part of the stream, once the tool has started. */
  result?: Promise<Part>
}

export class ToolRuns {
  readonly #calls = new Map<string, Call>()

  #call(id: string): Call {
    const call = this.#calls.get(id) ?? { seen: Promise.withResolvers<void>() }
    this.#calls.set(id, call)
    return call
  }

  /** The same tools, which wait for the reader. */
  wrap(tools: ToolSet): ToolSet {
    return mapExecute(tools, (execute, toolName) => async (input, options) => {
      const { toolCallId, abortSignal } = options
      const call = this.#call(toolCallId)
      await untilAborted(call.seen.promise, abortSignal)
      const running = promiseTry(() => execute(input, options))
      const about = { toolCallId, toolName, input, dynamic: true as const }
      call.result = running.then(
        (output): Part => ({ type: "tool-result", ...about, output }),
        (error): Part => ({ type: "tool-error", ...about, error }),
      )
      return running
    })
  }

  /**
   * Passes the SDK's stream on. When it fails, the tools that have started may still finish: their results come before
   * the failure.
   */
  async *read(stream: AsyncIterable<Part>): AsyncGenerator<Part> {
    try {
      for await (const part of stream) {
        if (part.type === "error") yield* this.#unread()
        yield part
        // The reader is back for more, so it has dealt with this part.
        if (part.type === "tool-call") this.#call(part.toolCallId).seen.resolve()
        if (part.type === "tool-result" || part.type === "tool-error") this.#calls.delete(part.toolCallId)
      }
    } catch (error) {
      yield* this.#unread()
      throw error
    }
  }

  async *#unread() {
    for (const [id, { result }] of this.#calls) {
      this.#calls.delete(id)
      if (result) yield await result
    }
  }
}
