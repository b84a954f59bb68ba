import { join } from 'node:path'
import { EVERY_CATEGORY, type McpCatalogEntry } from '../../common/connectors.ts'
import { resolvePath } from '../pc/paths.ts'

/** The day on which the entries were last reviewed. */
export const MCP_CATALOG_VERSION = '2026-11-06'
export const MCP_CATEGORIES = [EVERY_CATEGORY, 'Code', 'Docs', 'Files', 'Search', 'Data', 'Utilities']

const REFERENCE = 'https://github.com/modelcontextprotocol/servers/tree/main/src'
const ARCHIVED = 'https://github.com/modelcontextprotocol/servers-archived/tree/main/src'

/** Written out, since no shell expands "~" here; and the program's own folder may be "/". */
export const documentsFolder = () => resolvePath('Documents')

const remote = (url: string) => ({ transport: 'http' as const, url })
const local = (command: string, args: string[], runtime: string) => ({
  transport: 'stdio' as const,
  command,
  args,
  runtime: [runtime],
})
const npx = (...args: string[]) => local('npx', ['-y', ...args], 'node')
const uvx = (...args: string[]) => local('uvx', args, 'uvx')

const entries = (): Omit<McpCatalogEntry, 'checkedAt'>[] => [
  {
    id: 'github',
    name: 'GitHub',
    description: 'Repos, issues, PRs, files, and code search via the GitHub MCP server.',
    category: 'Code',
    ...remote('https://api.githubcopilot.com/mcp/'),
    auth: 'oauth',
    docsUrl: 'https://github.com/github/github-mcp-server',
    riskNote: 'Official GitHub server. OAuth sign-in only.',
    toolsPreview: [
      'create_or_update_file',
      'search_repositories',
      'get_file_contents',
      'list_issues',
      'create_issue',
    ],
  },
  {
    id: 'context7',
    name: 'Context7',
    description: 'Up-to-date library docs and code snippets for any package.',
    category: 'Docs',
    ...remote('https://mcp.context7.com/mcp'),
    auth: 'api-key',
    keyHeader: 'CONTEXT7_API_KEY',
    docsUrl: 'https://github.com/upstash/context7',
    riskNote: 'Official Context7 server. API key optional.',
    toolsPreview: ['resolve-library-id', 'get-library-docs'],
  },
  {
    id: 'brave-search',
    name: 'Brave Search',
    description: 'Web and image search results via Brave.',
    category: 'Search',
    ...remote('https://api.search.brave.com/mcp'),
    auth: 'api-key',
    keyHeader: 'X-Subscription-Token',
    docsUrl: 'https://github.com/brave/brave-search-mcp-server',
    riskNote: "Official Brave remote server. Needs a Brave Search API key in the connector's sign-in.",
    toolsPreview: ['brave-search_brave_web_search', 'brave-search_brave_image_search'],
  },
  {
    id: 'cloudflare-docs',
    name: 'Cloudflare Docs',
    description: 'Cloudflare Workers and platform documentation search.',
    category: 'Docs',
    ...remote('https://docs.mcp.cloudflare.com/mcp'),
    auth: 'none',
    docsUrl: 'https://github.com/cloudflare/mcp-server-cloudflare',
    riskNote: 'Official Cloudflare docs server. No sign-in.',
    toolsPreview: ['search_cloudflare_documentation'],
  },
  {
    id: 'supabase',
    name: 'Supabase',
    description: 'Supabase tables, code, and edge functions.',
    category: 'Data',
    ...remote('https://mcp.supabase.com/mcp'),
    auth: 'oauth',
    docsUrl: 'https://supabase.com/docs/guides/getting-started/mcp',
    riskNote: 'Official Supabase server. OAuth sign-in.',
    toolsPreview: ['list_tables', 'execute_sql', 'get_advisors'],
  },
  {
    id: 'notion',
    name: 'Notion',
    description: 'Search, read, and update Notion pages and databases.',
    category: 'Files',
    ...remote('https://mcp.notion.com/mcp'),
    auth: 'oauth',
    docsUrl: 'https://developers.notion.com/docs/mcp',
    riskNote: 'Official Notion server. OAuth sign-in.',
    toolsPreview: ['search', 'fetch', 'update-page'],
  },
  {
    id: 'sentry',
    name: 'Sentry',
    description: 'Issues, releases, and project health from Sentry.',
    category: 'Code',
    ...remote('https://mcp.sentry.dev/mcp'),
    auth: 'oauth',
    docsUrl: 'https://docs.sentry.io/product/sentry-mcp/',
    riskNote: 'Official Sentry server. OAuth sign-in.',
    toolsPreview: ['list_issues', 'get_issue', 'search_events'],
  },
  {
    id: 'playwright',
    name: 'Playwright',
    description: 'Browser automation: navigate, click, screenshot, and read pages.',
    category: 'Code',
    ...npx('@playwright/mcp@latest'),
    auth: 'none',
    docsUrl: 'https://github.com/microsoft/playwright-mcp',
    riskNote: 'Official Microsoft package; runs a local browser. Needs Node.js.',
    toolsPreview: ['browser_navigate', 'browser_click', 'browser_snapshot', 'browser_screenshot'],
  },
  {
    id: 'filesystem',
    name: 'Filesystem',
    description: 'Read and write files in one folder on this PC.',
    category: 'Files',
    ...npx('@modelcontextprotocol/server-filesystem', documentsFolder()),
    auth: 'none',
    docsUrl: `${REFERENCE}/filesystem`,
    riskNote: 'Official MCP reference server. Needs Node.js. Limited to the folder you allow.',
    toolsPreview: ['read_file', 'write_file', 'list_directory', 'search_files'],
  },
  {
    id: 'memory',
    name: 'Memory',
    description: 'A small local knowledge graph the assistant can remember.',
    category: 'Utilities',
    ...npx('@modelcontextprotocol/server-memory'),
    auth: 'none',
    docsUrl: `${REFERENCE}/memory`,
    riskNote: 'Official MCP reference server. Needs Node.js.',
    toolsPreview: ['create_entities', 'search_nodes', 'open_nodes'],
  },
  {
    id: 'sequential-thinking',
    name: 'Sequential Thinking',
    description: 'Step-by-step reasoning tool for planning.',
    category: 'Utilities',
    ...npx('@modelcontextprotocol/server-sequential-thinking'),
    auth: 'none',
    docsUrl: `${REFERENCE}/sequentialthinking`,
    riskNote: 'Official MCP reference server. Needs Node.js.',
    toolsPreview: ['sequentialthinking'],
  },
  {
    id: 'time',
    name: 'Time',
    description: 'Current time and time-zone conversion.',
    category: 'Utilities',
    ...uvx('mcp-server-time'),
    auth: 'none',
    docsUrl: `${REFERENCE}/time`,
    riskNote: 'Official MCP reference server. Needs uv.',
    toolsPreview: ['get_current_time', 'convert_time'],
  },
  {
    id: 'postgres',
    name: 'Postgres',
    description: 'Query a Postgres database (read queries by default in the server).',
    category: 'Data',
    ...npx('@modelcontextprotocol/server-postgres', 'postgresql://localhost/postgres'),
    auth: 'api-key',
    docsUrl: `${ARCHIVED}/postgres`,
    riskNote:
      'Official MCP reference server. Needs Node.js and a Postgres connection string (edit after install).',
    toolsPreview: ['query'],
  },
  {
    id: 'sqlite',
    name: 'SQLite',
    description: 'Query and inspect a local SQLite database.',
    category: 'Data',
    // This server was written for the first release of the library, and nobody keeps it any more.
    ...uvx('--with', 'mcp<2', 'mcp-server-sqlite', '--db-path', join(documentsFolder(), 'data.db')),
    auth: 'none',
    docsUrl: `${ARCHIVED}/sqlite`,
    riskNote: 'Official MCP reference server. Needs uv. Edit the --db-path after install.',
    toolsPreview: ['read_database', 'list_tables', 'describe_table'],
  },
]

/** An organisation sees no entry that would run a program on this PC. */
export const catalogForTenant = (isTenant: boolean): McpCatalogEntry[] =>
  entries()
    .filter(({ transport }) => !isTenant || transport === 'http')
    .map((entry) => ({ ...entry, checkedAt: MCP_CATALOG_VERSION }))

export const catalogEntry = (id: string) => catalogForTenant(false).find((entry) => entry.id === id)
