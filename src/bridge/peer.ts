/** One end of the socket between page and host: calls with answers, and notices without. */

import { decodeFrame, encodeFrame } from "./frame-codec.ts"

type Calls<Table> = Record<keyof Table, (...args: never[]) => unknown>

export type Answering<Table extends Calls<Table>> = {
  [Name in keyof Table]: (
    ...args: Parameters<Table[Name]>
  ) => ReturnType<Table[Name]> | Promise<ReturnType<Table[Name]>>
}

export interface Remote<Table extends Calls<Table>> {
  /** Fails with exactly the message of the other end's failure. */
  call<Name extends keyof Table & string>(
    name: Name,
    ...args: Parameters<Table[Name]>
  ): Promise<ReturnType<Table[Name]>>
  /** Skipped once the connection has ended. */
  notify<Name extends keyof Table & string>(name: Name, ...args: Parameters<Table[Name]>): void
}

export interface Peer<Table extends Calls<Table>> extends Remote<Table> {
  /** Throws for bytes that are no frame. */
  receive(bytes: Uint8Array): void
  /** Fails every waiting and later call. */
  close(): void
}

type Frame =
  | [kind: "call", id: number, name: string, args: unknown[]]
  | [kind: "notice", name: string, args: unknown[]]
  | [kind: "answer", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]

export interface PeerOptions<Own extends Calls<Own>> {
  send(bytes: Uint8Array): void
  handlers: Answering<Own>
  /** A notice has nobody to answer to. One that can't be written, such as a record nested too deeply, fails here too. */
  onNoticeFailed(error: unknown): void
}

const CLOSED = "Нет связи с приложением"

export function createPeer<Own extends Calls<Own>, Other extends Calls<Other>>(options: PeerOptions<Own>): Peer<Other> {
  const waiting = new Map<number, PromiseWithResolvers<never>>()
  let lastID = 0
  let closed = false

  const send = (frame: Frame) => {
    if (!closed) options.send(encodeFrame(frame))
  }

  const run = async (name: string, args: unknown[]) => {
    if (!Object.hasOwn(options.handlers, name)) throw new Error(`Unknown message: ${name}`)
    return options.handlers[name as keyof Own](...(args as never))
  }

  const answer = async (id: number, name: string, args: unknown[]) => {
    try {
      send(["answer", id, await run(name, args)])
    } catch (error) {
      send(["failure", id, error instanceof Error ? error.message : String(error)])
    }
  }

  const take = (id: number) => {
    const call = waiting.get(id)
    waiting.delete(id)
    return call
  }

  return {
    call(name, ...args) {
      if (closed) return Promise.reject(new Error(CLOSED))
      const call = Promise.withResolvers<never>()
      const id = ++lastID
      waiting.set(id, call)
      try {
        send(["call", id, name, args])
      } catch (error) {
        take(id)?.reject(error)
      }
      return call.promise
    },
    notify(name, ...args) {
      try {
        send(["notice", name, args])
      } catch (error) {
        options.onNoticeFailed(error)
      }
    },
    receive(bytes) {
      const frame = decodeFrame(bytes) as Frame
      if (frame[0] === "call") void answer(frame[1], frame[2], frame[3])
      else if (frame[0] === "notice") run(frame[1], frame[2]).catch(options.onNoticeFailed)
      else if (frame[0] === "answer") take(frame[1])?.resolve(frame[2] as never)
      else if (frame[0] === "failure") take(frame[1])?.reject(new Error(frame[2]))
      else throw new Error("Not a frame of the bridge")
    },
    close() {
      closed = true
      for (const id of [...waiting.keys()]) take(id)?.reject(new Error(CLOSED))
    },
  }
}
