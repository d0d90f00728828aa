/*
 * Runs `PersistedValue` against the page's local storage, under a fresh random key for each value,
 * so that no test meets another's text. The first write waits for an effect, hence the flush in
 * `persist` before anyone looks at the key.
 */
import { flushSync } from "svelte"
import { expect, onTestFinished, test, vi } from "vitest"
import { PersistedValue } from "./persisted.svelte.ts"

function persist(stored?: string) {
  const key = crypto.randomUUID()
  if (stored !== undefined) localStorage.setItem(key, stored)
  const persisted = new PersistedValue(key, { pins: ["default"] })
  onTestFinished(() => persisted.destroy())
  flushSync()
  return { key, persisted }
}

test.each([undefined, "{not json"])("the stored text %j is replaced by the default", (stored) => {
  expect(localStorage.getItem(persist(stored).key)).toBe('{"pins":["default"]}')
})

test("a change deep inside is stored and leaves the default alone; nothing is stored after destroy", () => {
  const { key, persisted } = persist()
  persisted.value.pins.push("a")
  flushSync()
  // The effect that writes is gone from here on, so the reset changes the value alone and the
  // stored text keeps "a".
  persisted.destroy()
  persisted.reset()
  flushSync()
  expect(localStorage.getItem(key)).toBe('{"pins":["default","a"]}')
  expect(persisted.value).toEqual({ pins: ["default"] })
})

test("another window's change is followed without an echo, and its removal brings the default back", async () => {
  const { key, persisted } = persist('{"pins":[]}')
  // A storage event reaches only the other windows of the origin, so the foreign change has to
  // come from a frame.
  const frame = document.body.appendChild(document.createElement("iframe"))
  onTestFinished(() => frame.remove())
  const other = frame.contentWindow!.localStorage
  // The frame has a `Storage.prototype` of its own, so this counts only the writes of the page
  // itself.
  const ownWrite = vi.spyOn(Storage.prototype, "setItem")

  other.setItem(key, '{"pins":["b"]}')
  await expect.poll(() => persisted.value.pins).toEqual(["b"])
  expect(ownWrite).not.toHaveBeenCalled()

  other.removeItem(key)
  await expect.poll(() => other.getItem(key)).toBe('{"pins":["default"]}')
})
