// The host, and the two scripts that it loads into pages: the bridge script and the page-annotation script.
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Builder } from "../store.ts"
import { bundle, modulePackage, modulesIn } from "./bundle.ts"
import { nativePackages } from "./native.ts"

/** `ws` uses them where they are installed. */
const optional = ["bufferutil", "utf-8-validate"]

const script = (input: string, file: string) => bundle({ input, platform: "browser", output: { file, format: "iife" } })

export const buildHost: Builder = async (folder) => {
  writeFileSync(join(folder, "package.json"), modulePackage)
  const inputs = await Promise.all([
    bundle({
      input: { main: "src/main/main.ts" },
      platform: "node",
      external: [...nativePackages, ...optional],
      output: modulesIn(folder),
    }),
    script("src/bridge/script/index.ts", join(folder, "bridge.js")),
    script("src/bridge/annotation/index.ts", join(folder, "annotation.js")),
  ])
  return inputs.flat()
}
