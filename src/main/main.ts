/** The desktop host's entry. */

import { startApp } from "./app/start.ts"

await startApp()
