/** The content types of what web pages are made of. A full table would cost every start its loading time. */

import { extname } from "node:path"

/**
 * Extensions are separated by one space and have no dot. Each may stand under one type only, as a
 * later entry would replace the earlier one.
 */
const EXTENSIONS = {
  "text/html": "html htm",
  "application/xhtml+xml": "xhtml",
  "text/javascript": "js mjs cjs",
  "text/css": "css",
  "text/plain": "txt md",
  "application/json": "json map",
  "application/xml": "xml",
  "application/pdf": "pdf",
  "application/wasm": "wasm",
  "image/svg+xml": "svg",
  "image/png": "png",
  "image/jpeg": "jpg jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/avif": "avif",
  "image/bmp": "bmp",
  "image/x-icon": "ico",
  "font/woff2": "woff2",
  "font/woff": "woff",
  "font/ttf": "ttf",
  "font/otf": "otf",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "audio/ogg": "ogg oga opus",
  "audio/mp4": "m4a",
  "video/mp4": "mp4",
  "video/webm": "webm",
}

/**
 * Turned round for the lookup: "html htm" yields `.html` and `.htm`, both leading to `text/html`.
 */
const TYPES = new Map<string, string>(
  Object.entries(EXTENSIONS).flatMap(([type, names]) => names.split(" ").map((name) => [`.${name}`, type] as const)),
)

/**
 * `Photo.JPG` is looked up as `.jpg` and gives `image/jpeg`; a name without an extension gets the
 * general binary type.
 */
export const contentTypeOf = (file: string) => TYPES.get(extname(file).toLowerCase()) ?? "application/octet-stream"
