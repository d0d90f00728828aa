// Answers the routes for finding, listing and reading a project's files.
import { join, resolve } from "node:path"
import * as FileSystem from "@zodezidez/core/filesystem"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Location from "@zodezidez/core/location"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import { RelativePath } from "@zodezidez/schema/base"
import { Duration, Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as InstanceLocation from "../../effect/instance-location.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import { FileApi } from "../groups/file.ts"
import { fileContent, fileNodes, textMatch } from "./file-view.ts"

/**
 * Used for both searches. For text it is fixed, for names the query may ask for another limit.
 */
const defaultLimit = 10

export const fileHandlers = HttpApiBuilder.group(
  FileApi,
  "file",
  Effect.fnUntraced(function* (handlers) {
    const fs = yield* FSUtil.Service
    // Runs an effect with the services of the instance's location. Handlers that need `FileSystem`
    // or `Location` go through it, either around one effect or, as the last argument of
    // `Effect.fn`, around the whole handler.
    const inLocation = (yield* InstanceLocation.Service).provide
    const ripgrep = yield* Ripgrep.Service
    return handlers.handleAll({
      findText: Effect.fn("FileHttpApi.findText")(function* ({ query: { pattern } }) {
        const cwd = yield* InstanceState.directory
        // A failure of ripgrep becomes a defect, so it is not among the errors that this route
        // declares.
        const matches = yield* Effect.orDie(ripgrep.grep({ cwd, pattern, limit: defaultLimit }))
        return matches.map(textMatch)
      }),

      findFile: Effect.fn("FileHttpApi.findFile")(function* ({
        query: { query, dirs, limit = defaultLimit, ...rest },
      }) {
        const directory = yield* InstanceState.directory
        // `type` decides when it is given. Otherwise `dirs=false` narrows to files, and any other
        // value leaves the type open, so that files and directories both come.
        const type = rest.type ?? (dirs === "false" ? "file" : undefined)
        // The service is looked up when the search runs, inside `inLocation`, and not when the
        // group is built, since it belongs to a location.
        const search = FileSystem.Service.use((files) => files.find({ query, limit, type }))
        const [elapsed, found] = yield* Effect.timed(inLocation(search))
        const duration = Math.round(Duration.toMillis(elapsed))
        yield* Effect.logInfo("find file", { query, type, directory, limit, results: found.length, duration })
        return found.map(({ path }) => path)
      }),

      // No language server is asked.
      findSymbol: Effect.fn("FileHttpApi.findSymbol")(() => Effect.succeed([])),

      list: Effect.fn("FileHttpApi.list")(function* ({ query }) {
        const files = yield* FileSystem.Service
        const { directory, project } = yield* Location.Service
        // A file that is missing or can't be read counts as one without rules. The order matters:
        // in these formats a later rule overrides an earlier one, so `.ignore` can take back what
        // `.gitignore` excludes. Ignore files in deeper folders are not read.
        const rules = yield* Effect.forEach([".gitignore", ".ignore"], (name) =>
          Effect.orElseSucceed(fs.readFileString(join(project.directory, name)), () => ""),
        )
        const entries = yield* files.list({ path: RelativePath.make(query.path) })
        // `fileNodes` is called once and returns the function that `map` applies, so the rules are
        // parsed once for the whole listing.
        return entries.map(fileNodes(directory, project.directory, rules))
      }, inLocation),

      content: Effect.fn("FileHttpApi.content")(function* ({ query }) {
        const { directory } = yield* Location.Service
        // An absolute path in the query replaces the directory here, and `..` can climb out of it.
        // The result may thus lie outside, which the next condition checks before it touches the
        // disk.
        const path = resolve(directory, query.path)
        // What lies outside is refused below, there or not.
        if (FSUtil.contains(directory, path) && !(yield* Effect.orDie(fs.exists(path)))) {
          // A file that does not exist yet reads as empty text, not as an error. A path outside
          // never gets this answer, so the route does not tell whether something is there.
          return { type: "text", content: "" } as const
        }
        const files = yield* FileSystem.Service
        return fileContent(yield* files.read({ path: RelativePath.make(query.path) }))
      }, inLocation),

      // Version control is another route's matter.
      status: Effect.fn("FileHttpApi.status")(() => Effect.succeed([])),
    })
  }),
)
