// Reads the file requests, leniently. Of the files to be imported or staged, an element that is no file is dropped.
import type { InputFile } from "../../project-files/contract.ts"
import { bytesInput, listInput, recordInput, textInput } from "./input.ts"

/** The bytes are not copied again: crossing the bridge has made them the host's own. */
export const inputFiles = (value: unknown): InputFile[] =>
  listInput(value).flatMap((item) => {
    const { name, data } = recordInput(item)
    const bytes = bytesInput(data)
    return typeof name === "string" && bytes ? [{ name, bytes }] : []
  })

/** The fields of all file requests; one that is absent or of the wrong type is empty. */
export const fileRequest = (value: unknown) => {
  const input = recordInput(value)
  return {
    workspace: input.workspace,
    path: textInput(input.path),
    name: textInput(input.name),
    parentPath: textInput(input.parentPath),
    targetPath: textInput(input.targetPath),
    content: textInput(input.content),
    confirmed: input.confirmed === true,
    paths: listInput(input.paths).filter((path) => typeof path === "string"),
    files: inputFiles(input.files),
  }
}
