// What `npm start` runs.
import { InstallationVersion } from "@zodezidez/core/installation/version"

console.log(`Zodez Idez agent server, version ${InstallationVersion}: it does not listen yet.`)
