// The library's skills for work on web pages.
export const webSkills = {
  "frontend-design": `---
name: frontend-design
description: Give a new or reshaped user interface a deliberate look of its own. Use when building or restyling pages, components or whole apps.
license: Apache-2.0, see LICENSE.txt
---

# Frontend design

1. Find out who uses the screen and the one thing they come to do. If the project has a design system, work within it.
2. Before any code, state the direction in a sentence that would not fit another product. Take it from the subject.
3. Fix a few tokens and use nothing else: a type scale, a spacing scale, neutral surfaces, one accent colour.
4. Make the order of importance visible through size, weight and space. Add borders and shadows last, if at all.
5. Allow one memorable element and keep the rest quiet. Motion explains a change; honour reduced-motion settings.
6. Design with real words and real amounts of data. A button says what it does; an error says what to do next.
7. Build every state: empty, loading, failed, overflowing, disabled, focused.

## Before you finish

- Look at the rendered result, narrow and wide, in every theme.
- Text has a contrast of at least 4.5 to 1, and colour never carries a meaning alone.
- Everything works from the keyboard, with a visible focus.
- Remove each decoration whose loss nobody would notice.
`,

  "web-perf": `---
name: web-perf
description: Measure and improve how fast a web page loads and responds (Core Web Vitals) with a Chrome DevTools MCP server. Use for performance audits and slow pages.
---

# Web performance

This needs the tools of a Chrome DevTools MCP server. If you have none, say so and ask the user to connect one. Never
report a figure that you did not measure.

1. Open a production build. Throttle processor and network to resemble the users' devices.
2. Record a trace of a cold load three times and take the median. Record the main interaction separately.
3. Start with the metric that is furthest from its aim:

| Metric | Good | Look at |
| --- | --- | --- |
| LCP | up to 2.5 s | server time, late discovery of the largest element, its size, blocking styles and scripts |
| INP | up to 200 ms | long tasks, heavy handlers, forced layout, a very large DOM |
| CLS | up to 0.1 | media without dimensions, late banners, font swaps |

4. Check the requests for chains, missing compression or caching, oversized images and third-party scripts.
5. Trace the cause to the source code, change one thing, and measure again under the same conditions.

Report the conditions, the figures before and after, and what remains, by expected gain. A trace is one machine's view:
the aims apply to the 75th percentile of real visits.
`,
}
