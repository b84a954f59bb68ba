import { startModelServer } from './model-server.ts'

/** The agent server's program, for `fakeProgram('hermes', GATEWAY)`. */
export const GATEWAY = `
const { API_SERVER_KEY: key, API_SERVER_PORT: port, API_SERVER_HOST: host } = process.env
if (process.argv[2] === 'config') {
  console.log('set ' + process.argv.slice(4).join('='))
} else if (process.env.OPENROUTER_API_KEY === 'bad-key') {
  console.error('starting\\n\\nthe key was refused')
  process.exit(3)
} else {
  console.log('listening on ' + port)
  require('node:http')
    .createServer((req, res) => {
      res.writeHead(req.url === '/v1/health' && req.headers.authorization === 'Bearer ' + key ? 200 : 401).end()
    })
    .listen(port, host)
}
`

/** An address that nobody listens on. */
export async function freeAddress(): Promise<string> {
  const server = await startModelServer()
  await server.close()
  return server.url
}
