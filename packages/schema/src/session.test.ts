/*
 * Sends a session and a list anchor through `testRecords`, which decodes and encodes them, and
 * tries null in the session's further fields.
 */
import { Info, ListAnchor } from "./session.ts"
import { testRecords } from "./testing.ts"

const session = {
  id: "ses_1",
  projectID: "project",
  cost: 0.5,
  tokens: { input: 1, output: 2, reasoning: 3, cache: { read: 4, write: 5 } },
  time: { created: 1, updated: 2 },
  title: "A session",
  location: { directory: "/repo" },
}

// A fuller `time` replaces the required one whole, so it repeats `created` and `updated` beside
// `archived`.
testRecords([
  [
    "Info",
    Info,
    session,
    {
      parentID: "ses_2",
      agent: "build",
      model: { id: "model", providerID: "provider" },
      time: { created: 1, updated: 2, archived: 3 },
      subpath: "packages/core",
      revert: { messageID: "msg_1" },
    },
  ],
  ["ListAnchor", ListAnchor, { id: "ses_1", time: 1, direction: "next" }],
])
