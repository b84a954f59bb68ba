import { expect, test } from 'vitest'
import { LastWords } from '../../../core/connectors/last-words.ts'

/** What real programs wrote, and what of it a person is told. */
const SAID: [string, string][] = [
  [
    'Error: BRAVE_API_KEY environment variable is required\n',
    'Error: BRAVE_API_KEY environment variable is required',
  ],
  [
    `node:internal/modules/cjs/loader:1143
  throw err;
  ^

Error: Cannot find module '/home/ada/server.js'
    at Module._resolveFilename (node:internal/modules/cjs/loader:1140:15) {
  code: 'MODULE_NOT_FOUND',
}

Node.js v20.20.2`,
    "Error: Cannot find module '/home/ada/server.js'",
  ],
  [
    `npm warn exec The following package was not found and will be installed: mcp-maps@0.6.2
GOOGLE_MAPS_API_KEY environment variable is not set
npm notice
npm notice New major version of npm available! 11.19.1 -> 12.2.3`,
    'GOOGLE_MAPS_API_KEY environment variable is not set',
  ],
  [
    `npm error code E404
npm error 404 Not Found - GET https://registry.npmjs.org/mcp-gone
npm error 404
npm error 404 Note that you can also install from a
npm error A complete log of this run can be found in: /home/ann/.npm/_logs/debug-0.log`,
    '404 Not Found - GET https://registry.npmjs.org/mcp-gone',
  ],
  [
    `npm error code ENOTFOUND
npm error network request to https://registry.npmjs.org/mcp failed, reason: getaddrinfo ENOTFOUND registry.npmjs.org
npm error network In most cases you are behind a proxy or have bad network settings.`,
    'request to https://registry.npmjs.org/mcp failed, reason: getaddrinfo ENOTFOUND registry.npmjs.org',
  ],
  [
    `error: Request failed after 3 retries in 5.0s
  cause: Failed to fetch: https://pypi.org/simple/mcp-server-git/
  cause: error sending request for url (https://pypi.org/simple/mcp-server-git/)
  cause: dns error`,
    'Failed to fetch: https://pypi.org/simple/mcp-server-git/',
  ],
  [
    `Installed 28 packages in 30ms
Traceback (most recent call last):
  File "/home/ann/.cache/uv/bin/mcp-server-sqlite", line 10, in <module>
    sys.exit(main())
             ~~~~^^
    raise AttributeError(name)
AttributeError: 'Server' object has no attribute 'list_resources'`,
    `AttributeError: 'Server' object has no attribute 'list_resources'
This server was written for an older release of the Python library "mcp". Install that where it runs: pip install "mcp<2".`,
  ],
  [
    `Traceback (most recent call last):
  File "/home/ann/.cache/uv/site-packages/mcp_weather_server/server.py", line 7, in <module>
ImportError: cannot import name 'McpError' from 'mcp' (/home/ann/.cache/uv/site-packages/mcp/__init__.py)`,
    `ImportError: cannot import name 'McpError' from 'mcp' (/home/ann/.cache/uv/site-packages/mcp/__init__.py)
This server was written for an older release of the Python library "mcp". Install that where it runs: pip install "mcp<2".`,
  ],
]

test.each(SAID)('the last words of a program say why it ended (%#)', (written, told) => {
  const words = new LastWords()
  for (const part of written.split(/(?<= )/)) words.add(part)
  expect(words.text).toBe(told)
})
