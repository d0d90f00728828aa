// `npm run dev`: opens the app on Vite's server, which shows a change of the page at once.
import { createServer } from "vite"
import { launch } from "./build/launch.ts"
import { buildAloud } from "./build/report.ts"
import { pageProject } from "./build/targets/page.ts"

const built = await buildAloud(["host", "server"])

const { NODE_ENV } = process.env
const vite = await (await createServer({ ...pageProject, server: { host: "127.0.0.1" } })).listen()
// Vite sets it for itself; the user's commands would inherit it.
if (NODE_ENV === undefined) delete process.env.NODE_ENV
process.env.RADAD_RENDERER_URL = vite.resolvedUrls!.local[0]!

await launch(built)
