// `npm start`: builds what is stale and opens the app.
import { launch } from "./build/launch.ts"
import { targets } from "./build/paths.ts"
import { buildAloud } from "./build/report.ts"

await launch(await buildAloud(targets))
