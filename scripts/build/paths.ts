// What is built, and where the checkout and its builds lie.
import { join, resolve } from "node:path"

export const targets = ["host", "page", "server"] as const
export type Target = (typeof targets)[number]

export const isTarget = (name: string): name is Target => targets.includes(name as Target)

export const root = join(import.meta.dirname, "../..")

export const outputFolder = () => resolve(process.env.RADAD_BUILD_DIR || join(root, "dist"))
