// Ends the run with one line that scripts can read.
import type { Reporter, TestModule } from "vitest/node"

export default class Summary implements Reporter {
  onTestRunEnd(modules: ReadonlyArray<TestModule>, unhandled: ReadonlyArray<unknown>) {
    let passed = 0
    // A file that does not even load, a failed hook or an error outside any test has failed without a test to show it.
    let failed = unhandled.length
    for (const module of modules) {
      for (const group of [module, ...module.children.allSuites()]) failed += group.errors().length
      for (const test of module.children.allTests()) {
        const { state } = test.result()
        if (state === "passed") passed++
        if (state === "failed") failed++
      }
    }
    // After the default reporter, which prints its own summary in the same event.
    process.once("exit", () => process.stdout.write(`${passed} passed, ${failed} failed\n`))
  }
}
