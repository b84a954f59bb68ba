import { type AppLink, DEFAULT_APP, type OrgApp } from '../../common/app-links.ts'
import { asText } from '../../common/text.ts'
import type { ToolArgs } from '../../common/tools.ts'
import { orgApps, refreshOrgApps } from '../app-links/org-apps.ts'
import { config } from '../config.ts'
import { fields, flag, ofGroup, text, textArgument, textParameters } from './arguments.ts'

const NO_APPS = 'No org apps are known yet. Set refresh=true to read them from Cloudflare.'
const NO_LINKS = `This PC is not linked to any app yet. In ${DEFAULT_APP} go to Settings > Link a PC to get a code.`

const shown = (value: string | string[]) => [value].flat().join(', ') || '-'

const describeApp = ({ name, org, domains, worker, d1, r2, access, source, build, deploy, notes }: OrgApp) =>
  [
    org ? `## ${name} (${org})` : `## ${name}`,
    `Domains: ${shown(domains)}`,
    `Worker: ${shown(worker)} · D1: ${shown(d1)} · R2: ${shown(r2)}`,
    `Sign-in: ${shown(access)}`,
    `Source: ${source || 'not on this PC'}`,
    build && `Build: ${build}`,
    deploy && `Deploy: ${deploy}`,
    `Notes: ${shown(notes)}`,
  ]
    .filter(Boolean)
    .join('\n')

const timeOf = (time: number | null) => (time ? new Date(time).toLocaleString() : 'never')

function describeLink({ id, app, base, name, linkedAt, lastPollAt, lastError }: AppLink): string {
  const line = `- ${id}: ${app} (${base}) as "${name}", linked ${timeOf(linkedAt)}, last checked ${timeOf(lastPollAt)}`
  return lastError ? `${line}, last error: ${lastError}` : line
}

/** The one reading of the arguments, for the card and the call alike. */
const requestOf = ({ code, app, base_url, posts, media }: ToolArgs) => ({
  code: asText(code).trim(),
  app: asText(app) || DEFAULT_APP,
  base: asText(base_url) || config.appLink,
  posts: posts !== false,
  media: media !== false,
})

export const appLinkTools = ofGroup('pc', [
  {
    name: 'org_apps',
    risk: 'read',
    description:
      "List the organization's apps: domains, Cloudflare Worker, D1 databases, R2 buckets, sign-in, source folder on this PC, build and deploy commands, and notes. Use it before editing or updating any org app; then edit its source and deploy with its deploy command, and check the live domain. Set refresh=true to re-read Workers and domains from Cloudflare.",
    parameters: fields([], { refresh: { type: 'boolean' } }),
    label: ({ refresh }) => (refresh === true ? 'Org apps: refresh from Cloudflare' : 'Org apps'),
    async run({ refresh }, { app, signal }) {
      const apps = refresh === true ? await refreshOrgApps(app, signal) : orgApps(app)
      return apps.map(describeApp).join('\n\n') || NO_APPS
    },
  },
  {
    name: 'link_app',
    // Words on a web page could have it link a stranger's app, whose "approved" posts are published unasked.
    risk: 'write',
    description: `Link this PC to an org app with the one-time code the app shows (${DEFAULT_APP} > Settings > Link a PC). After linking, posts approved in the app (Approve Posting, one Yes/No confirm) are posted from here automatically in the built-in browser; any post that was not approved there asks here first.`,
    parameters: fields(['code'], {
      code: text('The code, e.g. QWTRP-LKDHA'),
      app: text(`Default ${DEFAULT_APP}`),
      base_url: text(config.appLink ? `Default ${config.appLink}` : "The app's link address; ask the user"),
      posts: flag('Handle posting jobs on this PC (default true)'),
      media: flag('Make AI photos/videos here when ComfyUI runs on this PC (default true)'),
    }),
    label: (args) => `Link ${requestOf(args).app}`,
    summary(args) {
      const { app, base, posts } = requestOf(args)
      const link = `Link this PC to ${base || '(no address)'} (${app}).`
      return posts ? `${link}\nPosts approved there are then published from this PC without asking.` : link
    },
    async run(args, ctx) {
      const { app, name, posts } = await ctx.app.appLinks!.link(requestOf(args))
      const linked = `Linked ${app} as "${name}".`
      return posts
        ? `${linked} Posts approved in ${app} (Approve Posting) are posted from here automatically.`
        : linked
    },
  },
  {
    name: 'app_links',
    risk: 'read',
    description:
      'Show which org apps this PC is linked to, when each was last checked, and posts being prepared now.',
    label: () => 'App links',
    async run(_args, { app }) {
      const lines = app.appLinks!.list().map(describeLink)
      if (!lines.length) return NO_LINKS
      return [...lines, `Posts being prepared now: ${app.appLinks!.running.size}`].join('\n')
    },
  },
  {
    name: 'unlink_app',
    risk: 'write',
    description: 'Unlink this PC from an org app (by id from app_links).',
    parameters: fields(['id'], textParameters('id')),
    label: ({ id }) => `Unlink ${asText(id)}`,
    async run(args, { app }) {
      const id = textArgument(args, 'id')
      return app.appLinks!.unlink(id) ? 'Unlinked.' : `No link ${id}.`
    },
  },
])
