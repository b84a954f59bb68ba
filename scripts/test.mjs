// `npm test`: sets up what is missing, then checks types and style and runs every test.
import { join } from 'node:path'
import { ownNode } from './packages.mjs'
import { ROOT, run, say } from './run.mjs'
import { setUp } from './setup.mjs'

// Some of these tools keep a cache, by themselves in the system's folder for temporary files.
process.env.NODE_COMPILE_CACHE = join(ROOT, '.cache', 'node')

await setUp({ tests: true })
const node = ownNode()

say('Types…')
for (const project of ['common', '.', 'src', 'test'])
  await run(node, ['node_modules/typescript/bin/tsc', '-p', project])
say('Style…')
await run(node, ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'])
await run(node, ['scripts/rooms.mjs'])
say('Tests…')
await run(node, ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)])
