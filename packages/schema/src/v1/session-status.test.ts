/*
 * Checks that an idle and a retrying status come back unchanged, the latter from attempt 0, with
 * and without an action.
 */
import { testRecords } from "../testing.ts"
import * as SessionStatus from "./session-status.ts"

const action = { reason: "r", provider: "p", title: "t", message: "m", label: "l" }

testRecords([
  ["an idle session", SessionStatus.Info, { type: "idle" }],
  [
    "a session that retries",
    SessionStatus.Info,
    { type: "retry", attempt: 0, message: "m", next: 1 },
    { action: { ...action, link: "https://localhost" } },
  ],
])
