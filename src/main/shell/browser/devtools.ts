/** A client of the browser's DevTools protocol over a pair of pipes: JSON messages, each ended by NUL. */

import type { Readable, Writable } from "node:stream"
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js"
import { createEmitter } from "../../../bridge/emitter.ts"
import type { Unsubscribe } from "../contract.ts"

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** The browser itself, or one of its targets. */
export interface Session {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]["paramsType"]
  ): Promise<Commands[Method]["returnType"]>
  on<Name extends keyof Events>(name: Name, listener: (...params: Events[Name]) => void): Unsubscribe
  /** The target is gone; every command that still waited has failed. */
  onEnded(listener: () => void): Unsubscribe
}

export interface DevTools extends Session {
  session(sessionId: string): Session
  attach(targetId: string): Promise<Session>
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}

const BROWSER = ""

/**
 * One session's end of the pipe. `write` sends a message and returns the id it was given, under
 * which the command waits until `receive` settles it or `end` fails it.
 */
function createChannel(write: (message: object) => number) {
  const events = createEmitter<Record<string, unknown[]>>()
  const waiting = new Map<number, { method: string } & PromiseWithResolvers<never>>()
  let ended = false

  const session: Session = {
    send(method, ...[params]) {
      // No answer can come any more, so waiting for one would never finish.
      if (ended) return Promise.reject(new Error(`${method}: the target is gone`))
      const call = { method, ...Promise.withResolvers<never>() }
      waiting.set(write({ method, params }), call)
      return call.promise
    },
    on: (name, listener) => events.on(name, listener as (...params: unknown[]) => void),
    onEnded: (listener) => events.on("ended", listener),
  }

  return {
    session,
    // Ids given out start at 1, so a message without one falls back to 0 and matches no waiting
    // command.
    receive({ id = 0, method, params, result, error }: Message) {
      // Only events carry a method; what follows handles answers.
      if (method) return events.emit(method, params)
      const call = waiting.get(id)
      waiting.delete(id)
      if (error) call?.reject(new Error(`${call.method}: ${error.message}`))
      else call?.resolve(result as never)
    },
    end() {
      // Set first, so that a listener of "ended" that sends a command gets a rejection at once.
      ended = true
      for (const call of waiting.values()) call.reject(new Error(`${call.method}: the target is gone`))
      events.emit("ended")
    },
  }
}

export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const channels = new Map<string, ReturnType<typeof createChannel>>()
  // Shared by all sessions, so an id is unique on the whole pipe.
  let lastID = 0

  // Asking again for a session that is still open gives the same channel, with its listeners and
  // waiting commands.
  function session(sessionId: string): Session {
    const channel =
      channels.get(sessionId) ??
      createChannel((message) => {
        toBrowser.write(`${JSON.stringify({ ...message, id: ++lastID, sessionId: sessionId || undefined })}\0`)
        return lastID
      })
    channels.set(sessionId, channel)
    return channel.session
  }

  function end(sessionId: string) {
    const channel = channels.get(sessionId)
    // Removed before it ends, so a session that was detached is not ended a second time when the
    // pipe closes.
    channels.delete(sessionId)
    channel?.end()
  }

  let unfinished = ""
  fromBrowser.setEncoding("utf8").on("data", (text: string) => {
    const parts = text.split("\0")
    // A chunk may stop in the middle of a message. After `{"id":1}\0{"id"` the tail `{"id"` is
    // held back, and the next chunk `:2}\0` completes it to `{"id":2}`. A chunk that ends in NUL
    // leaves an empty tail.
    parts[0] = unfinished + parts[0]
    unfinished = parts.pop()!
    for (const message of parts.map((part): Message => JSON.parse(part))) {
      channels.get(message.sessionId ?? BROWSER)?.receive(message)
      // The event arrives on the parent's session and names the detached one in its parameters.
      // Listeners hear of it before that session ends.
      if (message.method === "Target.detachedFromTarget" && message.params?.sessionId) end(message.params.sessionId)
    }
  })
  // A broken pipe closes too, and that is what the sessions are told.
  for (const pipe of [toBrowser, fromBrowser]) pipe.on("error", () => {})
  // Works on a copy of the keys, since `end` deletes from the map.
  fromBrowser.on("close", () => [...channels.keys()].forEach(end))

  const browser = session(BROWSER)
  return {
    ...browser,
    session,
    // With `flatten`, the target's messages travel over this same pipe, marked with its session
    // id.
    attach: async (targetId) =>
      session((await browser.send("Target.attachToTarget", { targetId, flatten: true })).sessionId),
  }
}

/** The awaited JSON value of an expression; fails with what the expression threw. */
export async function evaluate(session: Session, expression: string, contextId?: number): Promise<unknown> {
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...(contextId !== undefined && { contextId }),
  })
  // A thrown Error has a description; a thrown plain value may have none, which leaves the general
  // text.
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value
}
