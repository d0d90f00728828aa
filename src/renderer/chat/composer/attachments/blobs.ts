/** Reading the start of a file, or all of it as a data URL. */

/** The first bytes as a text of one character for each, so that signatures can be searched like words. */
export async function readHead(blob: Blob, length: number) {
  return binaryText(await readBytes(blob, length))
}

export const readBytes = async (blob: Blob, length: number) => new Uint8Array(await blob.slice(0, length).arrayBuffer())

export const binaryText = (bytes: Uint8Array) => Array.from(bytes, (byte) => String.fromCharCode(byte)).join("")

export function readDataUrl(blob: Blob, mime: string, failure: string) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error ?? new Error(failure))
    reader.readAsDataURL(blob.slice(0, blob.size, mime))
  })
}
