import { MEDIA_PC } from '../../common/recovery-rules.ts'
import type { Check } from './check.ts'
import { checkCloudflare, checkConnectors, checkGitHub } from './checks/accounts.ts'
import { checkMediaPc, checkWhisper } from './checks/media.ts'
import { checkLocalModels, checkModelList, checkModelPing, checkOpenRouter } from './checks/models.ts'
import { checkBrowser, checkHeap, checkShell, checkStorage, checkSystem } from './checks/pc.ts'
import { checkBrenvault, checkCredentials } from './checks/vaults.ts'
import { checkWebLink, checkWebMode } from './checks/web.ts'

const inGroup = (group: Check['group'], checks: Omit<Check, 'group'>[]): Check[] =>
  checks.map((check) => ({ ...check, group }))

/** In the order in which they are shown. */
export const CHECKS: Check[] = [
  ...inGroup('Chat & models', [
    { id: 'openrouter', label: 'OpenRouter account', settingsTab: 'accounts', run: checkOpenRouter },
    { id: 'model-list', label: 'Model list', settingsTab: 'models', run: checkModelList },
    { id: 'model-ping', label: 'Tiny test message (optional)', settingsTab: 'models', run: checkModelPing },
    {
      id: 'local-models',
      label: 'Local models on this PC',
      settingsTab: 'models',
      hostOnly: true,
      run: checkLocalModels,
    },
  ]),
  ...inGroup('This PC', [
    { id: 'system', label: 'CPU, RAM and uptime', hostOnly: true, run: checkSystem },
    { id: 'shell', label: 'Shell for commands', hostOnly: true, run: checkShell },
    { id: 'browser', label: 'Browser panel', hostOnly: true, run: checkBrowser },
  ]),
  ...inGroup('Media & voice', [
    { id: 'media-pc', label: `Media PC (${MEDIA_PC})`, hostOnly: true, run: checkMediaPc },
    { id: 'whisper', label: 'Voice dictation (Whisper)', hostOnly: true, run: checkWhisper },
  ]),
  ...inGroup('Vault & logins', [
    { id: 'brenvault', label: 'Brenvault', settingsTab: 'accounts', hostOnly: true, run: checkBrenvault },
    { id: 'credentials', label: 'Saved logins', settingsTab: 'apps', hostOnly: true, run: checkCredentials },
  ]),
  ...inGroup('Connectors & accounts', [
    { id: 'mcp', label: 'Connectors (DADUV)', settingsTab: 'connectors', run: checkConnectors },
    { id: 'cloudflare', label: 'Cloudflare account', settingsTab: 'accounts', run: checkCloudflare },
    { id: 'github', label: 'GitHub account', settingsTab: 'accounts', run: checkGitHub },
  ]),
  ...inGroup('Web & linking', [
    { id: 'weblink', label: 'Link this PC', settingsTab: 'accounts', run: checkWebLink },
    { id: 'webmode', label: 'Web mode signature', settingsTab: 'accounts', run: checkWebMode },
  ]),
  ...inGroup('Storage & performance', [
    { id: 'storage', label: 'Settings storage', run: checkStorage },
    { id: 'heap-agents', label: 'Memory and agent queue', run: checkHeap },
  ]),
]
