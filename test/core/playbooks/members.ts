import { createTenantApp } from '../../../core/organisation.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import type { Bench } from '../../start.ts'

/** Ann and Bob of one organisation and Eve of another, who can ask the bench's model. */
export async function members(bench: Bench) {
  const acme = createTenantApp(bench.app, { id: 'acme' })
  const other = createTenantApp(bench.app, { id: 'other' })
  const doors = new AsyncDisposableStack()
  const enter = async (app: typeof acme, address: string) =>
    Object.assign(doors.use(await openWebDoor(app, webUser(address))), { model: bench.model })
  return {
    acme,
    ann: await enter(acme, 'ann@acme.example'),
    bob: await enter(acme, 'bob@acme.example'),
    eve: await enter(other, 'eve@other.example'),
    [Symbol.asyncDispose]: () => doors.disposeAsync(),
  }
}

export const NOT_FOUND = { status: 404, message: 'Not found' }
