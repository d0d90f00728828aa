// Has an installer put another version in the place of this one.
import { Effect, Schema } from "effect"
import type * as HttpClient from "effect/http/HttpClient"
import { fetchInstallScript } from "./install-script.ts"
import { brewFormula, type Method } from "./method.ts"
import { isVersion, NPM_PACKAGE, PACKAGE, TAP, TAP_FORMULA } from "./release.ts"
import type { Result, Runner } from "./runner.ts"

export class UpgradeFailedError extends Schema.TaggedError<UpgradeFailedError>()("UpgradeFailedError", {
  stderr: Schema.String,
}) {
  /**
   * Makes the text passed to fail the error's message, so that whoever logs or shows the error
   * sees it.
   */
  override get message() {
    return this.stderr
  }
}

const fail = (stderr: string) => Effect.fail(new UpgradeFailedError({ stderr }))

export const makeUpgrade = (runner: Runner, http: HttpClient.HttpClient) => {
  // Every failure in here, from fetching the script to starting the shell, is logged with its
  // cause and then replaced by one general UpgradeFailedError.
  const script = Effect.fnUntraced(
    function* (target: string) {
      const stdin = yield* fetchInstallScript(http)
      // runner.text gives an empty string when bash cannot be started, and that selects sh.
      const shell = (yield* runner.text(["bash", "--version"])) ? "bash" : "sh"
      // attempt and not run: run would turn a shell that fails to start into code 1, and the log
      // below would miss the cause. The script arrives on stdin and reads its target from VERSION.
      return yield* runner.attempt([shell], { stdin, env: { VERSION: target } })
    },
    Effect.tapError(({ message }) => Effect.logWarning("install script failed", { error: message })),
    Effect.catch(() => fail("Upgrade failed for curl.")),
  )

  /** Homebrew installs the newest version that it knows, so there is no target. */
  const brew = Effect.gen(function* () {
    // With automatic updates off, the tap is brought up to date by the explicit pull below.
    const env = { HOMEBREW_NO_AUTO_UPDATE: "1" }
    const formula = yield* brewFormula(runner)
    if (formula === TAP_FORMULA) {
      const tapped = yield* runner.run(["brew", "tap", TAP], { env })
      // Returning the failed Result early lets the final step report this command's exit code.
      if (tapped.code !== 0) return tapped
      const cwd = (yield* runner.text(["brew", "--repo", TAP], { env })).trim()
      // Without a folder for the tap the pull is skipped and the upgrade still tried. --ff-only
      // makes git fail instead of merging when the local copy has diverged.
      const pulled = cwd ? yield* runner.run(["git", "pull", "--ff-only"], { cwd, env }) : undefined
      if (pulled && pulled.code !== 0) return pulled
    }
    return yield* runner.run(["brew", "upgrade", formula], { env })
  })

  const install = (method: Method, target: string): Effect.Effect<Result, UpgradeFailedError> => {
    switch (method) {
      case "curl":
        return script(target)
      case "npm":
      case "pnpm":
      case "bun":
        return runner.run([method, "install", "-g", `${NPM_PACKAGE}@${target}`])
      case "brew":
        return brew
      case "choco":
        return runner.run(["choco", "upgrade", PACKAGE, `--version=${target}`, "-y"])
      case "scoop":
        return runner.run(["scoop", "install", `${PACKAGE}@${target}`])
      default:
        // Reached by "yarn" and "unknown".
        return fail(`Unknown installation method: ${method}`)
    }
  }

  return Effect.fnUntraced(function* (method: Method, target: string) {
    if (!isVersion(target)) return yield* fail(`Upgrade failed for ${method}.`)
    // Package managers report failure as a non-zero code in the Result, not as an error, so the
    // code has to be checked here.
    const { code, stdout, stderr } = yield* install(method, target)
    if (code === 0) return yield* Effect.logInfo("upgraded", { method, target, stdout, stderr })
    return yield* fail(
      method === "choco"
        ? "not running from an elevated command shell"
        : `Upgrade failed for ${method} (exit code ${code}).`,
    )
  })
}
