#!/usr/bin/env node
// Starts the program, or says which Node it needs. So it is written in words that old ones understand.
const OLDEST_NODE = 18

if (Number.parseInt(process.versions.node, 10) >= OLDEST_NODE) {
  import('../scripts/start.mjs').then(({ start }) => start(import.meta.main))
} else {
  console.error(
    `Brennic AI needs Node ${OLDEST_NODE} or newer to start, and this is ${process.version}. Install one from https://nodejs.org and start again.`,
  )
  process.exitCode = 1
}
