// Three kinds of tests, one kind after the other: side by side, their browsers would starve each other.
import { availableParallelism } from "node:os"
import { defineConfig } from "vitest/config"

const inNode = { setupFiles: ["scripts/test-home.ts"], pool: "forks" }

export default defineConfig({
  test: {
    globalSetup: ["scripts/test-root.ts"],
    reporters: ["default", "./scripts/test-summary.ts"],
    projects: [
      {
        test: {
          ...inNode,
          name: "node",
          include: ["packages/*/src/**/*.test.ts", "scripts/**/*.test.ts", "src/{main,bridge,renderer}/**/*.test.ts"],
          exclude: ["**/node_modules/**", "**/*.svelte.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 40_000 } },
        },
      },
      "src/renderer/vitest.config.ts",
      {
        test: {
          ...inNode,
          name: "app",
          include: ["src/e2e/**/*.test.ts"],
          sequence: { groupOrder: 2 },
          // Each file runs a host, a browser and an agent server.
          maxWorkers: Math.ceil(availableParallelism() * 0.6),
          testTimeout: 240_000,
          hookTimeout: 240_000,
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
})
