// `npm run build -- [host] [page] [server]`: builds what is stale, without opening the app.
import { isTarget, targets } from "./paths.ts"
import { buildAloud } from "./report.ts"

const names = process.argv.slice(2)
if (!names.every(isTarget)) {
  console.error(`Usage: npm run build -- ${targets.map((target) => `[${target}]`).join(" ")}`)
  process.exit(1)
}
await buildAloud(names.length > 0 ? names : targets)
