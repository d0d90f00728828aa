// Shows a web page in the system's browser.
import { spawn } from "node:child_process"
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../effect/layer-node.ts"
import { childEnvironment } from "../util/child-environment.ts"

export interface Interface {
  /** Fails when the system's opener does so soon; the browser itself may take as long as it likes. */
  readonly open: (url: string) => Effect.Effect<void, Error>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Browser") {}

/** The program that opens an address. None of them is a shell: the address comes from outside. */
export const opener = (platform: NodeJS.Platform, url: string): readonly [string, ReadonlyArray<string>] => {
  if (platform === "darwin") return ["open", [url]]
  if (platform === "win32") return ["rundll32.exe", ["url.dll,FileProtocolHandler", url]]
  return ["xdg-open", [url]]
}

const patience = 500

export const make = Service.of({
  open: (url) =>
    Effect.callback<void, Error>((resume) => {
      const [program, args] = opener(process.platform, url)
      const child = spawn(program, args, {
        detached: true,
        stdio: "ignore",
        env: childEnvironment(),
        windowsHide: true,
      })
      child.unref()
      setTimeout(() => resume(Effect.void), patience)
      // Stays for good: a later error without a listener would end this process.
      child.on("error", (error) => resume(Effect.fail(error)))
      child.once("exit", (code) => {
        if (code) resume(Effect.fail(new Error(`Browser open failed with exit code ${code}`)))
      })
    }),
})

export const layer = Layer.succeed(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [] })
