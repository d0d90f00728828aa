// What a plugin file is written against.

/** The options that stand beside the plugin in the configuration. */
export type PluginOptions = Record<string, unknown>

/** The project directory that a plugin is loaded for. */
export interface PluginInput {
  readonly directory: string
  /** The root of the version-controlled tree that holds the directory. */
  readonly worktree: string
  /** Where this server listens. */
  readonly serverUrl: URL
}

/** What a plugin adds, by name. */
export interface Hooks {
  [name: string]: unknown
}

export type Plugin = (input: PluginInput, options?: PluginOptions) => Hooks | Promise<Hooks>

/** The default export of a plugin file. A plugin that is a file, not a package, must have an id. */
export interface PluginModule {
  readonly id?: string
  readonly server: Plugin
}
