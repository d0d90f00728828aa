// A program for a small disk: the tools that write files, while the disk is full.
import { existsSync } from "node:fs"
import { fillDisk } from "@zodezidez/core/testing/small-disk"
import { Effect } from "effect"
import { EditTool } from "../tool/edit.ts"
import { WriteTool } from "../tool/write.ts"
import { project } from "./file-tools.ts"

const { path, read, refusal } = project({ files: { old: "old" } })
const long = "x".repeat(100_000)
fillDisk()
const refusals = Effect.all([
  refusal(WriteTool, { filePath: path("new"), content: long }),
  refusal(WriteTool, { filePath: path("old"), content: long }),
  refusal(EditTool, { filePath: path("old"), oldString: "old", newString: long }),
])
const messages = await Effect.runPromise(refusals)
console.log(JSON.stringify({ messages, old: read("old"), isNewThere: existsSync(path("new")) }))
