// The folder that stands in for a project where none is named. The local server also runs in it.
import { homedir } from "node:os"
import { dirname } from "node:path"

export const defaultDirectory = (app: { readonly packaged: boolean; readonly root: string }) =>
  app.packaged ? homedir() : dirname(app.root)
