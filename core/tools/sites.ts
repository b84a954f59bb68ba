import { type Site, siteTemplates } from '../../common/sites.ts'
import { asText } from '../../common/text.ts'
import type { Caller, ToolArgs, ToolDefinition } from '../../common/tools.ts'
import { fields, ofGroup, TEXT_LIST, text, textParameters } from './arguments.ts'

/** The site is saved also after a time-out, so a model that tried again would build a second one. */
const BUILD_TIMEOUT_MS = 15 * 60_000
const PUBLISH_TIMEOUT_MS = 10 * 60_000

/** The parameters of a tool that works on one site; it needs all of them. */
const ofSite = (more: Record<string, object> = {}) =>
  fields(['site_id', ...Object.keys(more)], { ...textParameters('site_id'), ...more })

const lineOf = ({ id, name, currentVersion, template, publishedRepo }: Site) =>
  `- ${id} "${name}" v${currentVersion} (${template})${publishedRepo ? ` -> ${publishedRepo}` : ''}`

const listOf = (sites: Site[]) => sites.map(lineOf).join('\n') || 'No sites yet. Use build_site to make one.'

/** Models also give the name of a site, of which there may be two. */
async function expectSite({ site_id }: ToolArgs, { app, owner }: Caller): Promise<void> {
  const sites = app.sites.list(owner)
  if (!sites.some(({ id }) => id === site_id))
    throw new Error(`Not found. site_id is one of these ids:\n${listOf(sites)}`)
}

const onSite =
  (run: ToolDefinition['run']): ToolDefinition['run'] =>
  async (args, ctx) => {
    await expectSite(args, ctx)
    return run(args, ctx)
  }

/** An id tells the person nothing, so the question names the site. */
const asking = (question: (site: string, args: ToolArgs) => string): Partial<ToolDefinition> => ({
  mustBePossible: expectSite,
  summary(args, ctx) {
    const site = ctx?.app.sites.get(args.site_id, ctx.owner)
    return question(site ? `the site "${site.name}"` : `site ${asText(args.site_id)}`, args)
  },
})

export const siteTools = ofGroup('pc', [
  {
    name: 'build_site',
    risk: 'write',
    description:
      'Build a complete static landing page from a name and one-sentence goal. Writes index.html, styles.css and app.js (version 1) and shows a live preview in the Sites panel.',
    parameters: fields(['name', 'goal'], {
      ...textParameters('name', 'goal'),
      template: text(siteTemplates.join(', ')),
      color: { type: 'string' },
      pages: TEXT_LIST,
    }),
    label: ({ name }) => `Build site: ${asText(name)}`,
    timeoutMs: BUILD_TIMEOUT_MS,
    async run(args, { app, owner, signal }) {
      const { id, name, currentVersion } = await app.sites.create({ ...args, owner }, signal)
      return {
        text: `Built site "${name}" (${id}) version 1. Open the Sites panel to preview it.`,
        meta: { siteId: id, title: name, version: currentVersion },
      }
    },
  },
  {
    name: 'site_list',
    risk: 'read',
    description: 'List landing pages built in the Sites panel.',
    label: () => 'List sites',
    run: async (_, { app, owner }) => listOf(app.sites.list(owner)),
  },
  {
    name: 'site_update',
    risk: 'write',
    description: 'Change a site with a follow-up instruction. Creates a new version.',
    parameters: ofSite(textParameters('instruction')),
    label: ({ site_id }) => `Update site ${asText(site_id)}`,
    ...asking((site, { instruction }) => `Change ${site}: ${asText(instruction)}`),
    timeoutMs: BUILD_TIMEOUT_MS,
    run: onSite(async ({ site_id, instruction }, { app, owner, signal }) => {
      const { id, name, currentVersion } = await app.sites.update(site_id, { instruction, owner }, signal)
      return {
        text: `Updated "${name}" to version ${currentVersion}.`,
        meta: { siteId: id, title: name, version: currentVersion },
      }
    }),
  },
  {
    name: 'site_restore',
    risk: 'write',
    description: 'Restore a site to an earlier version.',
    parameters: ofSite({ version: { type: 'integer' } }),
    label: ({ site_id, version }) => `Restore site ${asText(site_id)} v${asText(version)}`,
    ...asking((site, { version }) => `Bring back version ${asText(version)} of ${site}`),
    run: onSite(async ({ site_id, version }, { app, owner }) => {
      const { name, currentVersion } = app.sites.restore(site_id, version, owner)
      return `Restored "${name}" to version ${currentVersion}.`
    }),
  },
  {
    name: 'site_export',
    risk: 'read',
    description: 'Export a site as one self-contained HTML file.',
    parameters: ofSite(),
    label: ({ site_id }) => `Export site ${asText(site_id)}`,
    run: onSite(async ({ site_id }, { app, owner }) => app.sites.exportHtml(site_id, owner)),
  },
  {
    name: 'site_publish',
    risk: 'remote',
    description: 'Push a site to GitHub (creates or reuses a repo named after the site).',
    parameters: ofSite(),
    label: ({ site_id }) => `Publish site ${asText(site_id)}`,
    ...asking((site) => `Publish ${site} on GitHub. A new repository is public.`),
    timeoutMs: PUBLISH_TIMEOUT_MS,
    run: onSite(async ({ site_id }, { app, owner }) => {
      const { url } = await app.sites.publish(site_id, owner)
      return `Published to ${url}`
    }),
  },
  {
    name: 'site_delete',
    risk: 'write',
    description: 'Delete a site and all its versions.',
    parameters: ofSite(),
    label: ({ site_id }) => `Delete site ${asText(site_id)}`,
    ...asking((site) => `Delete ${site} with all its versions`),
    run: onSite(async ({ site_id }, { app, owner }) => {
      app.sites.remove(site_id, owner)
      return 'Deleted.'
    }),
  },
])
