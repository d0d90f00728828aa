/*
 * Checks the next id against a fixed clock: 1_700_000_000_000 times 4096, cut to 48 bits, is
 * bcfe56800000 in hex.
 */
import { expect, test } from "vitest"
import { nextClientMessageId } from "./message-id.ts"

// Uppercase digits, a three-character tail or another prefix make an id count for nothing, so the
// last row falls back to the clock.
test.each([
  [[], "msg_bcfe56800000"],
  [["msg_bcfe56800000abcdefghijklmn", "msg_000000000005"], "msg_bcfe56800001"],
  [["msg_c00000000000", "msg_d00000000000", "msg_c00000000001"], "msg_d00000000001"],
  [["msg_ffffffffffff"], "msg_000000000000"],
  [["msg_FFFFFFFFFFF0", "msg_fffffffffff0abc", "prt_fffffffffff0"], "msg_bcfe56800000"],
])("after %j comes %s", (ids, expected) => {
  expect(
    nextClientMessageId(
      ids.map((id) => ({ id })),
      1_700_000_000_000,
    ),
  ).toBe(expected)
})
