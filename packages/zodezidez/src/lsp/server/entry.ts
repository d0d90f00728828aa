// What the catalogue says about a language server, and the ways to find a server's program that most entries share.
import * as Npm from "@zodezidez/core/npm"
import { which } from "@zodezidez/core/util/which"
import type { InstanceContext } from "../../effect/instance-context.ts"
import type { Handle, Settings } from "../client.ts"
import { spawn } from "../launch.ts"
import type { Root } from "./root.ts"

export interface Flags {
  readonly disableLspDownload: boolean
  readonly experimentalLspTy: boolean
}

export interface LSPServer {
  readonly id: string
  /** The extensions of the files that it serves; none means every file. */
  readonly extensions: ReadonlyArray<string>
  readonly root: Root
  /** Starts the server for a root, after installing it when need be. Nothing when there is no such server here. */
  readonly spawn: (root: string, context: InstanceContext, flags: Flags) => Promise<Handle | undefined>
}

/** For whom a program is looked for. */
export interface Site {
  readonly root: string
  readonly context: InstanceContext
  readonly flags: Flags
}

type Found = string | undefined
export type Finder = (site: Site) => Found | Promise<Found>

/** The program among those of the user and those that this server has installed. */
export const onPath =
  (name: string): Finder =>
  () =>
    which(name)

/** The program of an npm package, which is installed into the package cache when it isn't there. */
export const fromNpm =
  (name: string, executable?: string): Finder =>
  (site) =>
    site.flags.disableLspDownload ? undefined : Npm.which(name, executable)

export const firstOf =
  (...finders: ReadonlyArray<Finder>): Finder =>
  async (site) => {
    for (const find of finders) {
      const found = await find(site)
      if (found) return found
    }
    return undefined
  }

/** Looks only where these programs are at hand. */
export const requiring =
  (programs: ReadonlyArray<string>, find: Finder): Finder =>
  (site) =>
    programs.every((each) => which(each)) ? find(site) : undefined

/** Starts the program that was found in the server's root. */
export const start =
  (
    find: Finder,
    args: ReadonlyArray<string> = [],
    initialization?: Settings | ((site: Site) => Settings),
  ): LSPServer["spawn"] =>
  async (root, context, flags) => {
    const site = { root, context, flags }
    const program = await find(site)
    if (!program) return undefined
    return {
      process: spawn(program, args, { cwd: root }),
      initialization: typeof initialization === "function" ? initialization(site) : initialization,
    }
  }
