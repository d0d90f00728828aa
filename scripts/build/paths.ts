// What is built, and where the checkout and its builds lie.
import { readFileSync } from "node:fs"
import { isAbsolute, join, resolve } from "node:path"

export const targets = ["host", "page", "server"] as const
export type Target = (typeof targets)[number]

export const isTarget = (name: string): name is Target => targets.includes(name as Target)

export const root = join(import.meta.dirname, "../..")

export const { version }: { version: string } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"))

/** In each build: the folders of the installed packages that went into it, relative to the checkout. */
export const BUNDLED_PACKAGES = "bundled-packages.json"

export const isOwnFile = (id: string) => isAbsolute(id) && !/[\\/]node_modules[\\/]/.test(id)

export const outputFolder = () => resolve(process.env.RADAD_BUILD_DIR || join(root, "dist"))
