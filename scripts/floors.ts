// Holds imports to one direction: a room (a folder, or a file beside the folders) may import only rooms on a lower
// floor. Reorder the floors when the code asks for it; when a lower room needs a name from above, move the name down.
import { globSync, readFileSync } from "node:fs"
import { join, posix } from "node:path"

interface Tree {
  /** From the ground up, each with its rooms. A room may lie inside another: "state/app". */
  readonly floors: ReadonlyArray<string>
  /** Imports that may go up: the importing file or room, and what it may import. */
  readonly exceptions?: Readonly<Record<string, ReadonlyArray<string>>>
}

const trees: Readonly<Record<string, Tree>> = {
  "packages/core/src": {
    floors: [
      // The foundation, which both generations stand on. The two records of `config` are in both formats.
      "util flag id installation model state github-copilot config/experimental config/reference",
      "effect v1 patch web shell repository npm-config background-job",
      "global fs-util process oauth",
      "database git ripgrep observability",
      "effect/runtime account credential project repository-cache",
      "location workspace npm",
      "event provider",
      "model-feed",
      // The services of a location, and on them the second generation.
      "agent command aisdk integration policy question reference location-mutation location-service-map project/copy",
      "config catalog permission file-mutation",
      "filesystem image pty skill snapshot",
      "system-context tool",
      "plugin session",
      // What puts them together.
      "control-plane location-service-list testing",
      "location-services",
      "effect/app-node-builder",
    ],
    exceptions: {
      // `effect-flock` is a service, `which` looks in the server's own folder, and two helpers take a file system.
      util: ["effect/app-node", "effect/service-use", "global", "fs-util"],
      // Each room declares its own tables; a new database needs them all.
      "database/schema": ["account", "credential", "event", "permission", "project", "session", "workspace"].map(
        (name) => `${name}/sql`,
      ),
      // These are plugins: they carry the settings into the registries.
      "config/plugin": ["plugin", "catalog"],
      // Only the types of the services that it hands out.
      "location-service-map": ["location-service-list"],
      // Both work on the stored session, and neither runs a turn.
      permission: ["session/store", "session/errors"],
      tool: ["session/todo"],
    },
  },
  "packages/zodezidez/src": {
    floors: [
      "util id git auth account quick-imports",
      "bus storage patch effect",
      "env background event-v2-bridge",
      "config permission question",
      "plugin lsp format mcp skill image",
      "provider command project",
      "agent worktree snapshot",
      "tool project/bootstrap",
      "session",
      "control-plane installation",
      "app",
      "server",
      "main index testing",
    ],
    exceptions: {
      // It binds the graph's open node for booting an instance, and its callers know it by this path.
      "effect/app-node-builder-v1": ["project"],
      // Tools work on the stored session. Nothing that runs a turn is among these: that would call the tools again.
      tool: ["session", "session-lock", "todo", "instruction", "prompt-input", "current-rules"].map(
        (name) => `session/${name}`,
      ),
    },
  },
  // Host and page never import each other: they share only the bridge's contract.
  src: { floors: ["bridge", "main renderer", "e2e"] },
  "src/main": {
    floors: [
      "util",
      "diagnostics shell",
      "config-files git project-files terminals account personal-account velto-dev-server-plugin",
      "server updates",
      "ssh",
      "chat skills",
      "agent-settings",
      "worktrees",
      "ipc",
      "app",
      "main testing",
      "bench",
    ],
  },
  "src/renderer": {
    floors: [
      "assets styles",
      "kit dnd",
      "state",
      "chat-state",
      "state/app",
      "render",
      "chat",
      "settings action-tabs",
      "shell",
      "main testing vite",
      "bench vitest",
    ],
    // The chat screen hosts the panel, which it loads on demand.
    exceptions: { "chat/screen/panel-loader": ["action-tabs/action-tabs-panel"] },
  },
}

const RELATIVE_IMPORT = /\b(?:from|import)\s*\(?\s*"(\.\.?\/[^"?]+)/g

const moduleOf = (file: string) => file.replace(/(\.[a-z]+)+$/, "")
const isWithin = (module: string, room: string) => module === room || module.startsWith(`${room}/`)

function* faultsOf(root: string, { floors, exceptions = {} }: Tree) {
  const rooms = floors
    .flatMap((names, floor) => names.split(" ").map((name) => ({ name, floor })))
    .sort((a, b) => b.name.length - a.name.length)
  const roomOf = (module: string) => rooms.find(({ name }) => isWithin(module, name))
  const isExcepted = (module: string, target: string) =>
    Object.entries(exceptions).some(([from, to]) => isWithin(module, from) && to.some((it) => isWithin(target, it)))

  const cwd = join(import.meta.dirname, "..", root)
  for (const found of globSync("**/*.{ts,svelte}", { cwd, exclude: ["**/node_modules", "**/*.{test,d}.ts"] })) {
    const file = found.replaceAll("\\", "/")
    const from = roomOf(moduleOf(file))
    if (!from) {
      yield `${root}/${file} is on no floor`
      continue
    }
    for (const [, path] of readFileSync(join(cwd, file), "utf8").matchAll(RELATIVE_IMPORT)) {
      const target = moduleOf(posix.join(posix.dirname(file), path!))
      const to = roomOf(target)
      if (!to || to === from || to.floor < from.floor || isExcepted(moduleOf(file), target)) continue
      yield `${root}/${file} imports ${target}, but "${to.name}" is not below "${from.name}"`
    }
  }
}

const faults = Object.entries(trees).flatMap(([root, tree]) => [...faultsOf(root, tree)])
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exitCode = 1
