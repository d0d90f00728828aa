/*
 * Drives a fresh `ToastStore` per test under fake timers, so that lifetimes of 5 and 8 seconds can
 * be checked to the millisecond.
 */
import { flushSync } from "svelte"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { ToastStore } from "./toasts.svelte.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("the newest four stay, errors longer than the rest, and a blank one is none", () => {
  const toasts = new ToastStore()
  const messages = () => toasts.items.map((toast) => toast.message)
  toasts.error("1")
  toasts.success(" 2 ")
  toasts.error("3")
  toasts.warning("4")
  toasts.info("5")
  toasts.info("  ")
  // One millisecond before the 5 seconds are over. The next step ends at 7999, where the error "3"
  // is all that is left.
  vi.advanceTimersByTime(4999)
  expect(messages()).toEqual(["2", "3", "4", "5"])
  vi.advanceTimersByTime(3000)
  expect(messages()).toEqual(["3"])
  vi.advanceTimersByTime(1)
  expect(messages()).toEqual([])
})

test("a message that is still shown comes anew instead of twice", () => {
  const toasts = new ToastStore()
  toasts.error("1")
  const first = toasts.items[0]?.id
  vi.advanceTimersByTime(7000)
  toasts.error("1")
  toasts.info("1")
  expect(toasts.items[0]?.id).not.toBe(first)
  expect(toasts.items.map(({ kind }) => kind)).toEqual(["error", "info"])
  // The first error's timer went off at 8000 with an id that is gone, so it removed nothing. The
  // second error, raised at 7000, lasts until 15000.
  vi.advanceTimersByTime(7000)
  expect(toasts.items.map(({ kind }) => kind)).toEqual(["error"])
  vi.advanceTimersByTime(1000)
  expect(toasts.items).toEqual([])
})

test("what a screen says itself is no toast meanwhile", () => {
  const toasts = new ToastStore()
  toasts.error("1")
  toasts.error("2")
  const end = toasts.leaveOut("1")
  toasts.error("1")
  expect(toasts.items.map(({ message }) => message)).toEqual(["2"])
  end()
  toasts.error("1")
  expect(toasts.items.map(({ message }) => message)).toEqual(["2", "1"])
})

test("an effect that raises a toast does not run again because of it", () => {
  const toasts = new ToastStore()
  const stop = $effect.root(() => {
    $effect(() => toasts.error("Сбой"))
  })
  // Had the effect read the list that it changes, it would rerun itself until this call threw.
  flushSync()
  stop()
  expect(toasts.items).toHaveLength(1)
})
