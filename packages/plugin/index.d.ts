// What a plugin file is written against. The server uses the same types where it calls plugins.
import type { Client } from "./client.js"
import type { Hooks } from "./hooks.js"
import type { Project, WorkspaceAdapter } from "./workspace.js"

export type * from "./auth.js"
export type * from "./client.js"
export type * from "./hooks.js"
export type * from "./message.js"
export type * from "./model.js"
export type * from "./tool.js"
export type * from "./workspace.js"

/** The options that stand beside the plugin in the configuration. */
export type PluginOptions = Record<string, any>

/** The project directory that a plugin is loaded for. All plugins of the directory share it. */
export interface PluginInput {
  /** Calls this server on behalf of the directory. */
  readonly client: Client
  readonly project: Project
  /** The root of the version-controlled tree that holds the directory; "/" without version control. */
  readonly worktree: string
  readonly directory: string
  readonly experimental_workspace: {
    /** Adds a kind of workspace to the project, or replaces it. */
    register(type: string, adapter: WorkspaceAdapter): void
  }
  /** Where this server listens at the moment. */
  readonly serverUrl: URL
}

export type Plugin = (input: PluginInput, options?: PluginOptions) => Hooks | Promise<Hooks>

/** The default export of a plugin file. A plugin that is a file, not a package, must have an id. */
export interface PluginModule {
  readonly id?: string
  readonly server: Plugin
}

/** Declares the default export of a plugin of the second generation, which fills the registries of a location. */
export declare const define: <
  P extends { readonly id: string } & ({ setup(host: any): unknown } | { effect(host: any): unknown }),
>(
  plugin: P,
) => P
