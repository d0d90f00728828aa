// Offers the built-in skill for configuring this product, as the first source of a location's skills.
import { AbsolutePath } from "@zodezidez/schema/base"
import { define } from "./define.ts"
import { CustomizeZodezidezContent, description, name } from "./skill/customize-zodezidez.ts"

const skill = {
  name,
  description,
  location: AbsolutePath.make(`/builtin/${name}.md`),
  content: CustomizeZodezidezContent,
}

export const SkillPlugin = define({
  id: "skill",
  effect: (host) => host.skill.transform((draft) => draft.source({ type: "embedded", skill })),
})
