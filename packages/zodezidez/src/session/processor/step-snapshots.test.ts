/*
 * Runs a step on a stubbed session and snapshot service and checks which patches it leaves behind.
 * Each case sets the age of the inherited snapshot and what the tools reach for. One file is
 * written after the step has opened and before the first reach is told, and the patches are read
 * once the step has finished.
 */
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { MessageID } from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import { expect } from "vitest"
import { folder } from "../../testing/folder.ts"
import { SessionID } from "../schema.ts"
import * as StepSnapshots from "./step-snapshots.ts"

const directory = folder()
const [missing, saved] = [join(directory, "missing"), join(directory, "saved")]
const HOUR = 3_600_000

it.live.each([
  {
    step: "takes no further snapshot for files that nobody has touched",
    age: -HOUR,
    reaches: [[saved], [missing]],
    patches: [["inherited", missing, saved]],
  },
  { step: "opens anew for a command", age: -HOUR, reaches: ["any", "any"], patches: [["new 1", missing, saved]] },
  {
    step: "takes each file from the snapshot that is up to date for it",
    age: HOUR,
    reaches: [[missing], [saved], [saved], "any"],
    patches: [
      ["new 1", missing],
      ["new 2", saved],
    ],
  },
] as const)("a step $step", ({ age, reaches, patches }) =>
  Effect.gen(function* () {
    const stored: Array<SessionV1.Part> = []
    let count = 0
    const services = {
      scope: yield* Effect.scope,
      session: {
        updatePart: (part: SessionV1.Part) =>
          Effect.as(
            Effect.sync(() => stored.push(part)),
            part,
          ),
      },
      snapshots: {
        track: () => Effect.sync(() => `new ${++count}`),
        // Both files count as changed for any hash, so a patch that lists one has been narrowed by
        // the step.
        patch: (hash: string) => Effect.succeed({ hash, files: [missing, saved] }),
      },
    }
    const message = { id: MessageID.ascending(), sessionID: SessionID.create() }
    // An age of -HOUR puts the snapshot's time ahead of now, below the 2000 ms limit, so the step
    // opens with "inherited"; an age of HOUR exceeds it, and "new 1" is taken instead.
    const step = StepSnapshots.make(services as never, message, { snapshot: "inherited", time: Date.now() - age })
    yield* step.start
    yield* step.opened
    writeFileSync(saved, "")
    for (const reach of reaches) yield* step.willChange(reach)
    yield* step.storePatches(yield* step.finish)
    expect(stored.flatMap((part) => (part.type === "patch" ? [[part.hash, ...part.files]] : []))).toEqual(patches)
    // Each update of the start is pushed as another copy, so the last one holds the final state.
    expect(stored.findLast(({ type }) => type === "step-start")).toMatchObject({ snapshot: patches[0][0] })
  }),
)
