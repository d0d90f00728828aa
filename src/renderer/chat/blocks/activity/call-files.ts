/** The files that a tool call touches. Tools name them in many ways; the surest sources are asked first. */
import { firstFound, firstText, type ParsedCall, parseCall, patchOf, perBlock } from "./parsed-call.ts"
import {
  allPathFields,
  distinctPaths,
  FILE_HEADER,
  firstPathField,
  headerPaths,
  looseFilePaths,
  MOVE_HEADER,
  patchFilePaths,
  pathLikeToken,
  spelledAsAsked,
} from "./paths.ts"

/**
 * Gives one path, or an empty text; a source is used only when those before it gave nothing.
 * Headers of the "*** Add File:" kind are read before patchFilePaths because that one drops names
 * without an extension, such as Makefile. The path is not put back into the spelling asked for:
 * for "./b.txt" with the display path "/home/anna/shop/b.txt" it gives the absolute one, where
 * toolFilePaths gives "./b.txt".
 */
export function mainFilePath({ tool, input, output, metadata, display, filediff }: ParsedCall): string {
  const objects = [input, output, metadata]
  const texts = [tool.input, tool.output, tool.metadata]
  const patches = [patchOf(input), patchOf(output), firstText(metadata, "diff")]
  return (
    firstText(display, "path") ||
    firstText(metadata, "filepath", "filePath") ||
    firstText(filediff, "file") ||
    firstFound(objects, firstPathField) ||
    firstFound(
      objects,
      (object) => headerPaths(firstText(object, "patchText", "patch"), FILE_HEADER, MOVE_HEADER)[0],
    ) ||
    firstFound([...patches, ...texts], (text) => patchFilePaths(text)[0]) ||
    firstFound([...texts, tool.title], pathLikeToken)
  )
}

export const toolFilePaths = perBlock((tool): readonly string[] => {
  const { input, output, metadata } = parseCall(tool)
  // Functions, so that the costlier scans of free text run only after the patches and path fields
  // have given nothing.
  const sources = [
    () => patchFilePaths(patchOf(input)),
    () => [patchOf(output), firstText(metadata, "diff"), tool.output, tool.metadata].flatMap(patchFilePaths),
    () => [input, output, metadata].flatMap(allPathFields),
    () =>
      [firstText(input, "patchText", "patch"), tool.input, tool.output, tool.metadata, tool.title].flatMap(
        looseFilePaths,
      ),
  ]
  const asked = allPathFields(input)
  for (const source of sources) {
    // Respelling comes before the removal of repetitions; otherwise the absolute and the relative
    // path of one file would count as two.
    const paths = distinctPaths(source().map((path) => spelledAsAsked(path, asked)))
    if (paths.length > 0) return paths
  }
  return []
})
