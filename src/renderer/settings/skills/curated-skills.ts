// What the library says about the skills that come with the app. Their files are the host's.
import { type CuratedSkillID, curatedSkillIDs } from "../../../bridge/records/skills.ts"

/**
 * One entry of the library as it is displayed. Nothing here installs a skill: the `id` is what an
 * install or a removal passes to the host.
 */
export interface CuratedSkill {
  id: CuratedSkillID
  /**
   * A closed set, so a skill from another provider needs its name added here before its entry
   * compiles.
   */
  provider: "Anthropic" | "Cloudflare" | "Google"
  description: string
  /** What the skill needs and the install does not bring. */
  note?: string
}

/**
 * Keyed by the id type, so the compiler demands a text for each id and refuses an unknown one. The
 * id is left out of the values because the key already gives it, and the two cannot drift apart.
 */
const texts: Record<CuratedSkillID, Omit<CuratedSkill, "id">> = {
  "frontend-design": {
    provider: "Anthropic",
    description:
      "Помогает создавать выразительный и продуманный интерфейс: визуальное направление, типографика, композиция и проверка на шаблонные решения.",
  },
  "web-perf": {
    provider: "Cloudflare",
    description:
      "Проводит аудит Core Web Vitals, сетевых зависимостей, блокирующих ресурсов, кэша и доступности страницы.",
    note: "Требует уже настроенный Chrome DevTools MCP; сервер не добавляется автоматически.",
  },
  wrangler: {
    provider: "Cloudflare",
    description: "Помогает безопасно настраивать, разрабатывать и развёртывать Cloudflare Workers через Wrangler CLI.",
    note: "Для выполнения команд нужны Node.js, Wrangler и доступ к Cloudflare; установка ничего не запускает.",
  },
  "workers-best-practices": {
    provider: "Cloudflare",
    description:
      "Проверяет Cloudflare Workers на ошибки в streaming, bindings, состоянии, async-задачах, секретах и observability.",
  },
  "google-cloud-waf-reliability": {
    provider: "Google",
    description: "Помогает оценить надёжность, отказоустойчивость и disaster recovery для workloads в Google Cloud.",
  },
  "google-cloud-waf-security": {
    provider: "Google",
    description:
      "Помогает провести security review Google Cloud workload: IAM, сеть, данные, supply chain и compliance.",
  },
  "google-cloud-waf-cost-optimization": {
    provider: "Google",
    description:
      "Помогает находить потери бюджета и выстраивать FinOps: rightsizing, labels, commitments, storage и egress.",
  },
  "google-cloud-waf-operational-excellence": {
    provider: "Google",
    description: "Помогает улучшить production readiness, SLO, incident management, IaC и delivery-процессы.",
  },
  "google-cloud-waf-performance-optimization": {
    provider: "Google",
    description:
      "Помогает оценить capacity, autoscaling, caching, tracing и performance validation Google Cloud workload.",
  },
}

/**
 * The order comes from `curatedSkillIDs`, not from the table above, so moving an entry there
 * changes nothing on the screen. Each id is joined with its texts: "web-perf" becomes an object
 * with that id, its provider, description and note, while "frontend-design" has no `note` at all.
 * The list is built once, when the module loads.
 */
export const curatedSkills: readonly CuratedSkill[] = curatedSkillIDs.map((id) => ({ id, ...texts[id] }))
