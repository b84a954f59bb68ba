import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { App } from '../../common/app.ts'
import type { WebUser } from '../../common/state.ts'
import { Client } from '../client.ts'

/** A member of an organisation; with `scoped` false, the super administrator. */
export const webUser = (user: string, more: Partial<WebUser> = {}): WebUser => ({
  user,
  name: user.split('@')[0],
  org: 'acme',
  orgName: 'Acme',
  role: 'org_admin',
  scoped: true,
  ...more,
})

/** Lets one signed-in web user in, as web mode does after it has checked them. */
export async function openWebDoor(app: App, who: WebUser): Promise<Client & AsyncDisposable> {
  const server = createServer((req, res) => {
    void app.handle(req, res, new URL(req.url ?? '/', 'http://web'), who)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const client = new Client()
  await client.connect(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, '')
  return Object.assign(client, {
    async [Symbol.asyncDispose]() {
      client.disconnect()
      server.close()
      server.closeAllConnections()
    },
  })
}
