/*
 * Checks what becomes of stored text that is broken, outdated or only partly valid: reading it
 * yields a usable value instead of an error.
 */
import { expect, test } from "vitest"
import { AppPreferencesStore } from "./app-preferences.ts"
import { parseKeyList } from "./key-list.ts"

const preferencesKey = "roduz.eza-ruvidozadid.a1"
const defaults = {
  chatBackground: "plain",
  notificationSoundEnabled: true,
  notificationVolume: 1,
  systemNotificationsEnabled: true,
}
/**
 * A record without `systemNotificationsEnabled`, as the last case below needs it.
 */
const old = { chatBackground: "dusk", notificationSoundEnabled: false, notificationVolume: 0.3 }

// One invalid field discards the whole record, valid fields included, while an absent one just
// takes its default.
test.each([
  ["{not json", defaults],
  ["null", defaults],
  [JSON.stringify({ ...old, chatBackground: "neon" }), defaults],
  [JSON.stringify({ ...old, systemNotificationsEnabled: "no" }), defaults],
  [JSON.stringify(old), { ...old, systemNotificationsEnabled: true }],
])("stored preferences %s", (text, expected) => {
  localStorage.setItem(preferencesKey, text)
  expect(new AppPreferencesStore()).toMatchObject(expected)
})

test("a changed preference is stored with the whole record, the volume within its range", async () => {
  localStorage.removeItem(preferencesKey)
  // Below the range: -2 is stored as 0.
  new AppPreferencesStore().setNotificationVolume(-2)
  await expect
    .poll(() => localStorage.getItem(preferencesKey))
    .toBe(JSON.stringify({ ...defaults, notificationVolume: 0 }))
})

// The blank and the number are dropped and "b" stays once, but " a " keeps its spaces.
test.each([
  ['["b", " a ", "b", " ", 7]', [" a ", "b"]],
  ['{"a": 1}', []],
  ["", []],
])("the key list %s", (text, expected) => {
  expect(parseKeyList(text)).toEqual(expected)
})
