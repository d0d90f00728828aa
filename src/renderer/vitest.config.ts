// The page's components and runes are tested in a real browser: in Node, effects would never run.
import { availableParallelism } from "node:os"
import { playwright } from "@vitest/browser-playwright"
import { defineProject, mergeConfig } from "vitest/config"
import { testBrowser } from "../../scripts/test-browser.ts"
import page from "./vite.config.ts"

export default mergeConfig(
  page,
  defineProject({
    // Two runs at once would otherwise rebuild each other's prebundled libraries.
    cacheDir: process.env.PAGE_TEST_CACHE,
    // Each icon and grammar is an entry of its own; prebundled, every newly met one would reload the running tests.
    optimizeDeps: { exclude: ["@lucide/svelte", "shiki", "@shikijs/stream"], include: ["marked"] },
    test: {
      name: "page",
      include: ["**/*.svelte.test.ts"],
      sequence: { groupOrder: 1 },
      maxWorkers: Math.ceil(availableParallelism() / 2),
      testTimeout: 60_000,
      expect: { poll: { timeout: 10_000 } },
      browser: {
        enabled: true,
        headless: true,
        screenshotFailures: false,
        viewport: { width: 1368, height: 860 },
        instances: [{ browser: "chromium" }],
        provider: playwright({
          launchOptions: {
            executablePath: (await testBrowser()).path,
            args: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
          },
          contextOptions: { locale: "ru-RU", permissions: ["clipboard-read", "clipboard-write"] },
        }),
      },
    },
  }),
)
