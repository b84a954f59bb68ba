import { plainRows } from '../../common/plain-rows.ts'
import { asText, oneLine, truncate } from '../../common/text.ts'
import type { ToolArgs, ToolDefinition } from '../../common/tools.ts'
import { isGraphqlQuery } from '../code-host/graphql.ts'
import {
  callCloudflare,
  callGitHub,
  isReading,
  type ServiceAnswer,
  type ServiceRequest,
} from '../code-host/requests.ts'
import { config } from '../config.ts'
import { fields, text, textArgument } from './arguments.ts'
import { pullRequestTools } from './pull-requests.ts'

/** Characters. */
const MAX_ANSWER = 120_000

const METHOD = { type: 'string', enum: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] }

/** The one reading of the arguments, for the risk, the card and the call alike. */
const requestOf = ({ method, path, body }: ToolArgs): ServiceRequest => ({
  method: asText(method).toUpperCase() || 'GET',
  path: asText(path),
  body,
})

/** What the two tools have in common. */
function callsService(service: string, call: typeof callGitHub) {
  const label = (args: ToolArgs) => {
    const { method, path } = requestOf(args)
    return oneLine(`${service} ${method} ${path}`)
  }
  return {
    label,
    summary: (args) => label(args) + (args.body == null ? '' : `\n\n${plainRows(args.body)}`),
    run: async (args, { app, signal }) =>
      answerText(await call(app, { ...requestOf(args), path: textArgument(args, 'path'), signal })),
  } satisfies Partial<ToolDefinition>
}

const indented = (value: unknown) => JSON.stringify(value, null, 1)

/** Other features run these tools and take this text apart again. */
function answerText({ status, text }: ServiceAnswer): string {
  let body = text
  try {
    body = indented(JSON.parse(text))
  } catch {
    // An error page, a diff, a script.
  }
  return `HTTP ${status}\n${truncate(body, MAX_ANSWER)}`
}

export const cloudTools: ToolDefinition[] = [
  {
    name: 'cloudflare_api',
    category: 'cloudflare',
    risk: (args) => (isReading(requestOf(args).method) ? 'read' : 'remote'),
    description: `Call the Cloudflare REST API v4 (${config.cloudflareApi}). Examples: GET /accounts, GET /zones, GET /accounts/{account_id}/workers/scripts, GET /accounts/{id}/cfd_tunnel, GET /zones/{zone_id}/dns_records, POST to create DNS records. Path starts with /.`,
    parameters: fields(['path'], {
      method: METHOD,
      path: text('e.g. /zones?per_page=50'),
      body: { type: 'object', description: 'JSON body for POST/PUT/PATCH' },
    }),
    ...callsService('Cloudflare', callCloudflare),
  },
  {
    name: 'github_api',
    category: 'github',
    risk(args) {
      const request = requestOf(args)
      return isReading(request.method) || isGraphqlQuery(request) ? 'read' : 'remote'
    },
    description: `Call the GitHub REST API (${config.githubApi}) or GraphQL (path "/graphql", POST with {"query": ...}). Examples: GET /user, GET /user/repos?per_page=50, GET /repos/{owner}/{repo}/issues, POST /repos/{owner}/{repo}/issues.`,
    parameters: fields(['path'], { method: METHOD, path: { type: 'string' }, body: { type: 'object' } }),
    ...callsService('GitHub', callGitHub),
  },
  ...pullRequestTools,
]
