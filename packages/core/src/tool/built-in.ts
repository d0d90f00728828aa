// The twelve tools that every location has. Only an agent's rules keep one from the model.
import { Layer } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as ApplyPatch from "./built-in/apply-patch.ts"
import * as Bash from "./built-in/bash.ts"
import * as Edit from "./built-in/edit.ts"
import * as Glob from "./built-in/glob.ts"
import * as Grep from "./built-in/grep.ts"
import * as Question from "./built-in/question.ts"
import * as Read from "./built-in/read.ts"
import * as Skill from "./built-in/skill.ts"
import * as TodoWrite from "./built-in/todowrite.ts"
import * as WebFetch from "./built-in/webfetch.ts"
import * as WebSearch from "./built-in/websearch.ts"
import * as Write from "./built-in/write.ts"

/**
 * Gathers the nodes of the tools into one, so that whoever depends on it gets them all. Its own
 * layer is empty: the work is done by the layers of its dependencies, such as that of
 * `apply_patch`, which registers the tool.
 */
const tools = [ApplyPatch, Bash, Edit, Glob, Grep, Question, Read, Skill, TodoWrite, WebFetch, WebSearch, Write]

/**
 * A module joins by exporting a `node` and standing in the list above.
 */
export const node = makeLocationNode({
  name: "built-in-tools",
  layer: Layer.empty,
  deps: tools.map(({ node }) => node),
})
