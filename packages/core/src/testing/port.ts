// Some sign-ins come back to a fixed port. Tests that use one take turns, also with those of other runs.
import { userInfo } from "node:os"
import { dirname, join } from "node:path"
import * as Flock from "../util/flock.ts"

export const holdPort = (port: number) =>
  Flock.acquire(`port-${port}`, {
    // Each test file has a temporary folder of its own; the one above the run's root is the same for all.
    dir: join(dirname(process.env.TEST_ROOT!), `zodezidez-test-ports-${userInfo().uid}`),
    checksProcess: true,
    maxDelayMs: 200,
  })
