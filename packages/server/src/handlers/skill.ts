// Answers the routes for the skills of a location.
import * as Skill from "@zodezidez/core/skill"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"

export const SkillHandler = HttpApiBuilder.group(Api, "server.skill", (handlers) =>
  handlers.handleAll({
    "skill.list": () => response(Skill.Service.use((skills) => skills.list())),
    "skill.refresh": () => response(Skill.Service.use((skills) => Effect.andThen(skills.refresh(), skills.list()))),
  }),
)
