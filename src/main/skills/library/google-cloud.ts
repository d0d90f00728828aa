// The library's skills for the pillars of Google Cloud's Well-Architected Framework. They share one way of reviewing.
const method = `## How to review

Read the infrastructure code and configuration first, and ask only for what they don't tell. Change no live resource
unless asked. For each finding give the evidence, the risk, the smallest remedy and what it costs in the other pillars.
Order the findings by impact, and list apart what you could not verify.
`

/**
 * The keys serve as skill ids: `curated.ts` looks a text up by id, and an installed folder is
 * matched by its name, so key, id and folder name must agree. Each text ends with `method`, filled
 * in when the module loads. The comparison with installed copies covers the whole text, so a
 * change of one letter in `method` makes the copies of all five skills count as the user's own,
 * while a change inside one text affects that skill alone. Spaces and line breaks count as well.
 */
export const googleCloudSkills = {
  "google-cloud-waf-reliability": `---
name: google-cloud-waf-reliability
metadata:
  category: WellArchitectedFramework
description: >-
  Review or design a Google Cloud workload for reliability. Use for questions of availability,
  redundancy, backups and disaster recovery.
---

# Reliability on Google Cloud

- Are there service level objectives in the users' terms, and limits for recovery time and lost data?
- Follow one request through the system. What happens when each instance, zone, region or dependency fails?
- Does it scale out, and do quotas leave room to absorb the loss of a zone?
- Do calls have deadlines, and retries with backoff and jitter? Are retried operations idempotent?
- Under overload, does it shed load and keep its main function?
- Are backups kept apart from what they protect? When were a restore and a failover last tried?
- Do alerts fire on what users feel, and do incidents lead to changes?

${method}`,

  "google-cloud-waf-security": `---
name: google-cloud-waf-security
description: Review or design a Google Cloud workload for security and privacy. Use for questions of IAM, network exposure, secrets, data protection and audit.
---

# Security on Google Cloud

- Which data is sensitive, where may it be kept, and who can reach it?
- Look for basic roles, grants to allUsers, and grants on a project where one resource would do.
- Has each workload its own service account? Replace downloaded keys with attached or federated identities.
- List all that the internet can reach. Databases and administration belong behind private access.
- Are secrets in Secret Manager and rotated, and absent from code, images and logs? Never print one that you find.
- Do organisation policies prevent the mistakes that reviews keep finding?
- Are images scanned, and deployed only from the trusted pipeline?
- Are audit logs kept out of an intruder's reach, and does somebody act on findings?

${method}`,

  "google-cloud-waf-cost-optimization": `---
name: google-cloud-waf-cost-optimization
description: Find and reduce needless spending in a Google Cloud workload. Use for questions of bills, budgets, sizing and discounts.
---

# Cost on Google Cloud

- Start from the billing export: which few services make most of the bill, and what does one unit of work cost?
- Do projects and labels give every cost an owner? Budgets warn; by themselves they stop nothing.
- Find what is idle: unattached disks, unused addresses, old snapshots, test systems that run at night.
- Size by measured use, scale with demand, and run interruptible work on Spot capacity.
- Buy commitments only for the steady load that remains after that.
- Give stored data and logs a lifecycle, counting retrieval fees and minimum storage times.
- Check traffic between regions and to the internet, and queries that scan unpartitioned tables.
- State savings as estimates, with their assumptions and current prices.

${method}`,

  "google-cloud-waf-operational-excellence": `---
name: google-cloud-waf-operational-excellence
description: Improve how a Google Cloud workload is released, observed and operated. Use for questions of delivery pipelines, monitoring, incidents and readiness for launch.
---

# Operations on Google Cloud

- Has each service an owner, objectives, and somebody who answers when it fails?
- Can an environment be rebuilt from reviewed code? Is drift noticed?
- Does one tested artefact move through all environments, in small steps, with a rehearsed way back?
- Do database changes work with both the old and the new release?
- Can one request be followed through metrics, structured logs and traces?
- Does every alert call for an action and point to a runbook?
- Are incidents reviewed without blame, and are the follow-ups finished?
- Which manual task takes the most time? Automate that one first.

${method}`,

  "google-cloud-waf-performance-optimization": `---
name: google-cloud-waf-performance-optimization
description: Find and remove performance bottlenecks in a Google Cloud workload. Use for questions of latency, throughput, scaling and capacity.
---

# Performance on Google Cloud

- Set aims as latency percentiles at a stated load, and measure a baseline before changing anything.
- Find the bottleneck with traces, profiles and query plans.
- Keep services near their data and content near its users. Cache only with a rule for invalidation.
- Look for missing indexes, hot keys, calls in loops and exhausted connection pools.
- Match machine type, disk and concurrency to the resource that runs out first.
- Scale on a signal that follows demand. Allow for start-up time and for what the database can take.
- Move slow work out of the request, into a queue.
- Test with realistic data, at the peak and beyond it, and measure again after each change.

${method}`,
}
