// Packs a folder into a `.tar.gz`. Compressing is most of the work, so blocks are compressed side by side: gzip reads
// members that follow each other as one stream.
import { spawn } from "node:child_process"
import { once } from "node:events"
import { writeFile } from "node:fs/promises"
import { availableParallelism } from "node:os"
import { basename, dirname } from "node:path"
import { Readable } from "node:stream"
import { promisify } from "node:util"
import { gzip } from "node:zlib"

const BLOCK_BYTES = 4 * 1024 ** 2

async function* inBlocks(chunks: AsyncIterable<Buffer>) {
  let block: Buffer[] = []
  let size = 0
  for await (const chunk of chunks) {
    block.push(chunk)
    size += chunk.length
    if (size < BLOCK_BYTES) continue
    yield Buffer.concat(block)
    block = []
    size = 0
  }
  yield Buffer.concat(block)
}

export async function writeArchive(folder: string, file: string) {
  const tar = spawn("tar", ["-cf", "-", basename(folder)], {
    cwd: dirname(folder),
    // On macOS tar would put a "._" file beside the folder, and the update client takes only a folder that is alone.
    env: { ...process.env, COPYFILE_DISABLE: "1" },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const members = Readable.from(inBlocks(tar.stdout)).map((block) => promisify(gzip)(block), {
    concurrency: availableParallelism(),
  })
  const [[code]] = await Promise.all([once(tar, "close"), writeFile(file, members)])
  if (code !== 0) throw new Error(`tar ended with ${code}`)
}
