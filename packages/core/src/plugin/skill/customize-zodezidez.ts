// The skill that teaches a model to configure this product. Both engines offer it under one name.
import { readFileSync } from "node:fs"
import { join } from "node:path"

export const name = "customize-zodezidez"

export const description =
  "Use ONLY when the user is editing or creating zodezidez's own configuration: zodezidez.json, zodezidez.jsonc, files under .zodezidez/, or files under ~/.config/zodezidez/. Also use when creating or fixing zodezidez agents, subagents, commands, skills, plugins, MCP servers, or permission rules. Do not use for the user's own application code, or for any project that is not configuring zodezidez itself."

export const CustomizeZodezidezContent = readFileSync(join(import.meta.dirname, "customize-zodezidez.md"), "utf8")
