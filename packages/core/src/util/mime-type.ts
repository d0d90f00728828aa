// The media type of a file, by its extension. Apart from `path.ts`: the host would load the large table at every start.
import { extname } from "node:path"
import mime from "mime-types"

export const mimeType = (path: string) => mime.lookup(extname(path)) || "application/octet-stream"
