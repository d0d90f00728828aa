/*
 * Runs `ensureGitignore` on a stubbed file system to check that a failed write of `.gitignore`
 * doesn't fail the effect.
 */
import { expect, it } from "@effect/vitest"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect, Exit, PlatformError } from "effect"
import { ensureGitignore } from "./directory.ts"

it.effect("a configuration directory on a read-only disk is used as it is", () =>
  Effect.gen(function* () {
    // Neither AlreadyExists nor PermissionDenied, so the error reaches the branch that logs a
    // warning instead of being passed over silently.
    const isReadOnly = PlatformError.systemError({ _tag: "Unknown", module: "FileSystem", method: "writeFile" })
    const disk = { ensureDir: () => Effect.void, writeFileString: () => Effect.fail(isReadOnly) }
    const prepare = Effect.provideService(ensureGitignore("/p"), FSUtil.Service, disk as unknown as FSUtil.Interface)
    expect(Exit.isSuccess(yield* Effect.exit(prepare))).toBe(true)
  }),
)
