// The folder that stands in for a project where none is named, as the agent server spells it. That also runs in it.
import { homedir } from "node:os"
import { dirname } from "node:path"
import { resolve } from "@zodezidez/core/util/path"

export const defaultDirectory = (app: { readonly packaged: boolean; readonly root: string }) =>
  resolve(app.packaged ? homedir() : dirname(app.root))
