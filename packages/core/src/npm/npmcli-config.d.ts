// The parts of npm's settings reader that are used here; it comes without types.
declare module "@npmcli/config" {
  export default class Config {
    constructor(options: {
      readonly definitions: unknown
      readonly flatten: unknown
      readonly nerfDarts: unknown
      readonly shorthands: unknown
      readonly npmPath: string
      readonly cwd: string
      readonly env: Record<string, string>
      readonly argv: ReadonlyArray<string>
      readonly execPath: string
      readonly platform: NodeJS.Platform
      readonly warn: boolean
    })
    load(): Promise<void>
    /** The folder of the project's settings. */
    readonly localPrefix: string
    readonly flat: Record<string, unknown>
  }
}

declare module "@npmcli/config/lib/definitions/index.js" {
  const settings: Record<"definitions" | "flatten" | "nerfDarts" | "shorthands", unknown>
  export default settings
}
