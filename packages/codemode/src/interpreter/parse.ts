// Turns the text of a script into a syntax tree: types are stripped, with every line left where it is, then it is parsed.
import type { Program } from "acorn"
import { InterpreterRuntimeError } from "./errors.ts"

/** The stripper takes `return` and `await` only in a function. */
const opening = "async function __codemode__() {\n"

/** The two libraries cost 60 ms and 14 MB, so they come with the first script. */
export const loadParser = async () => {
  const [{ parse }, { transform }] = await Promise.all([import("acorn"), import("sucrase")])

  const stripTypes = (code: string) => {
    try {
      const options = { disableESTransforms: true, keepUnusedImports: true }
      const stripped = transform(`${opening}${code}\n}`, { transforms: ["typescript"], ...options }).code
      return stripped.slice(stripped.indexOf(opening) + opening.length, stripped.lastIndexOf("}"))
    } catch (error) {
      if (error instanceof RangeError) throw error
      const message = (error as Error).message.replace(
        /\((\d+):(\d+)\)$/,
        (_, line, column) => `(${line - 1}:${column})`,
      )
      throw new InterpreterRuntimeError(`Failed to parse TypeScript: ${message}`, undefined, "ParseError")
    }
  }

  return (code: string): Program =>
    parse(stripTypes(code), {
      ecmaVersion: "latest",
      sourceType: "script",
      allowReturnOutsideFunction: true,
      allowAwaitOutsideFunction: true,
      locations: true,
    })
}
