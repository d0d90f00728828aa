// Kills a server while a tool runs, and looks at what the next one makes of the conversation.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect, vi } from "vitest"
import { chat, isStep, told } from "../testing/chat.ts"
import { folder } from "../testing/folder.ts"
import * as ModelServer from "../testing/model-server.ts"
import * as Abandoned from "./abandoned.ts"

vi.setConfig({ testTimeout: 120_000 })

/**
 * Run with `-e`, so its relative import resolves against the working directory that `spawn` sets;
 * everything else arrives through the environment.
 */
const server = `
  import { Effect } from "effect"
  import { chat } from "../testing/chat.ts"
  const { MODEL, PROJECT, DATABASE } = process.env
  await Effect.runPromise(chat({ url: MODEL }, { directory: PROJECT, database: DATABASE }, ({ say }) => say("Wait")))
`

// Needs the live clock, as the sleeps below wait for a real process.
it.live("a server killed during a call leaves a chat that says so and goes on", () =>
  Effect.gen(function* () {
    const models = yield* Effect.acquireRelease(
      Effect.promise(() => ModelServer.start()),
      ({ close }) => Effect.promise(close),
    )
    // `exec` turns the shell into `sleep` under the same process id, so the id in the file is
    // still the right one to kill later.
    const command = "echo $$ > pid; exec sleep 60"
    models.reply([{ text: "Waiting." }, { tool: "bash", input: { command, description: "Wait" } }], { matches: isStep })

    const directory = folder()
    const database = join(folder(), "test.db")
    const child = spawn(process.execPath, ["--input-type=module", "-e", server], {
      cwd: import.meta.dirname,
      env: { ...process.env, MODEL: models.url, PROJECT: directory, DATABASE: database },
      stdio: ["ignore", "ignore", "inherit"],
    })
    // Left behind by a failure, it would keep the whole run from ending.
    yield* Effect.addFinalizer(() => Effect.sync(() => child.kill("SIGKILL")))
    const file = join(directory, "pid")
    // The shell creates the file before `echo` fills it, so it may exist and still be empty.
    while (!existsSync(file) || !readFileSync(file, "utf8")) yield* Effect.sleep(10)
    // Listens before the kill so that the exit can't be missed. The next chat opens the same
    // database only once the first server is gone.
    const ended = once(child, "exit")
    child.kill("SIGKILL")
    yield* Effect.promise(() => ended)
    // The command outlives its server. Ending it any earlier could let the server record a result,
    // and the call would no longer be an interrupted one.
    process.kill(Number(readFileSync(file, "utf8")))

    yield* chat(models, { directory, database }, ({ id, say, messages }) =>
      Effect.gen(function* () {
        // The killed server had no chance to write this error, so it must come from what happens
        // afterwards.
        const interrupted = ["Wait", "Waiting.", "bash error: Tool execution aborted"]
        const seen = yield* Abandoned.view(
          id,
          Effect.map(messages, (items) => ({ items })),
        )
        expect(seen.items.flatMap(told)).toEqual(interrupted)

        models.reply([{ text: "Where were we?" }], { matches: isStep })
        expect(told(yield* say("And?"))).toEqual(["Where were we?"])
        // Providers refuse a history in which a call has no result.
        const results = models.requests.findLast(isStep)!.body.messages.filter(({ role }: any) => role === "tool")
        // Matching an array compares its length too: exactly one result, and for the interrupted
        // call.
        expect(results).toMatchObject([{ tool_call_id: "call_0" }])
        expect((yield* messages).flatMap(told)).toEqual([...interrupted, "And?", "Where were we?"])
      }),
    )
  }).pipe(Effect.scoped),
)
