// The application's tags: a global service exists once in a process, a location service once for each project
// directory that is in use.
import * as LayerNode from "./layer-node.ts"

export const tags = LayerNode.tags({ location: ["global"], global: [] })
export const makeGlobalNode = tags.make("global")
export const makeLocationNode = tags.make("location")
