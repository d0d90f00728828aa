/*
 * Two peers are joined in memory, and the bytes one sends reach the other's `receive` in a
 * microtask. Calls made on the page therefore pass through the real frame codec in both directions
 * and are answered by the host's handlers.
 */
import { expect, test, vi } from "vitest"
import { createPeer, type Peer } from "./peer.ts"

interface Calls {
  echo(...args: unknown[]): unknown
  fail(): void
  never(): void
  unsendable(): unknown
}

function connected() {
  // `other` is a function because `page` is built before `host` exists; it is first called when
  // bytes are delivered.
  const end = (other: () => Peer<Calls>) =>
    createPeer<Calls, Calls>({
      send: (bytes) => queueMicrotask(() => other().receive(bytes)),
      onNoticeFailed: expect.unreachable as () => void,
      handlers: {
        echo: (...args) => args,
        fail: () => Promise.reject(new Error("Проект не найден")),
        never: () => new Promise(() => {}),
        // A function can't be encoded, so the answer fails on the host and goes back as a failure
        // frame.
        unsendable: () => () => {},
      },
    })
  const page: Peer<Calls> = end(() => host)
  const host: Peer<Calls> = end(() => page)
  return page
}

// Plain data and the byte order marks travel as JSON; `undefined`, bytes and NaN force CBOR.
test.each<[string, unknown[]]>([
  ["no argument", []],
  ["absent beside null", [undefined, null, { a: undefined, b: null }]],
  ["plain data", [{ list: [1, null, true], text: "я\n", empty: {} }]],
  ["absent deep inside plain data", [{ list: [{ a: 1, b: undefined }] }]],
  ["bytes", [new Uint8Array([0, 255])]],
  ["numbers", [Number.NaN, -1.5, 0.1, 1_766_750_000_123, 2 ** 60]],
  ["a byte order mark", ["\uFEFFа", `\uFEFF${"я".repeat(500)}`]],
])("%s comes back as sent", async (_, args) => {
  expect(await connected().call("echo", ...args)).toStrictEqual(args)
})

// The value beside the record picks the codec for the whole frame. Both print as null, since
// JSON.stringify writes `undefined` in a list that way.
test.each([
  ["JSON", null],
  ["CBOR", undefined],
])("in %s a record keeps the order of its keys, and a key named __proto__ stays a key", async (_, beside) => {
  // Parsed from text because in an object literal `__proto__` would set the prototype instead of
  // adding a key.
  const text = '{"zz":1,"a":2,"__proto__":{"b":3}}'
  expect(JSON.stringify(await connected().call("echo", JSON.parse(text), beside))).toBe(`[${text},null]`)
})

test("a failure arrives with exactly its message, and what cannot be sent fails only its own call", async () => {
  const page = connected()
  await expect(page.call("fail")).rejects.toEqual(new Error("Проект не найден"))
  await expect(page.call("unsendable")).rejects.toThrow()
  await expect(page.call("echo", Symbol())).rejects.toThrow()
  // `constructor` is inherited by the handlers object, so only an own-property check refuses it.
  await expect(page.call("constructor" as "echo")).rejects.toThrow("Unknown message")
  expect(await page.call("echo", 1)).toEqual([1])
})

test("a notice that is nested too deeply to be written is reported, and its sender goes on", () => {
  const onNoticeFailed = vi.fn()
  const { notify } = createPeer<Calls, Calls>({ send() {}, onNoticeFailed, handlers: {} as never })
  // The recursive walk over 100,000 nested lists overflows the stack before `send` is reached.
  notify("echo", JSON.parse("[".repeat(100_000) + "]".repeat(100_000)))
  expect(onNoticeFailed).toHaveBeenCalledWith(expect.any(RangeError))
})

test("closing fails the calls that wait", async () => {
  const page = connected()
  const waiting = page.call("never")
  page.close()
  await expect(waiting).rejects.toThrow("Нет связи с приложением")
})
