// `npm test`: sets up what is missing, then checks types and style and runs every test.
import { ownNode, run, say, setUp } from './setup.mjs'

setUp({ tests: true })
const node = ownNode()

say('Types…')
for (const project of ['common', '.', 'src', 'test'])
  run(node, ['node_modules/typescript/bin/tsc', '-p', project])
say('Style…')
run(node, ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'])
say('Tests…')
run(node, ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)])
