/** A member of an organisation, who has no PC behind the program: some of the other families' uses, done by Ann. */
import { FakeServer } from '../../../test/fakes/http-server.ts'
import { ANN, identity, SECRET, TENANTS } from '../../../test/fakes/web-front-end.ts'
import { Person, type Program, until } from '../program.ts'
import * as afterReading from './after-reading.ts'
import * as documents from './documents.ts'
import * as facts from './facts.ts'
import * as reminders from './reminders.ts'
import * as sheets from './sheets.ts'

/** One of so many. */
const SHARE = 5

type Use = (member: Person, name: string) => Promise<string>
export const uses: Record<string, Use> = Object.fromEntries(
  Object.entries({ afterReading, documents, facts, reminders, sheets }).flatMap(([about, family]) =>
    Object.entries<any>(family.uses)
      .filter((_, at) => at % SHARE === 0)
      .map(([name, use]) => [`${about}: ${name}`, (member: Person) => family.use(member, use, { name })]),
  ),
)

/** Signs what she sends, as the organisation's front end does. */
class Member extends Person {
  override fetch(path: string, init: RequestInit = {}): Promise<Response> {
    const signed = identity(ANN, init.method ?? 'GET', path)
    return fetch(this.url + path, { ...init, headers: { ...signed, ...init.headers } })
  }
}

export async function setUp(program: Program): Promise<Member> {
  const free = await new FakeServer().listen()
  await free.close()
  await program.put('/api/secrets', { webSecret: SECRET })
  const port = Number(new URL(free.origin).port)
  await program.put('/api/settings', {
    web: { enabled: true, port, tenants: TENANTS, publicUrl: free.origin },
  })
  const member = new Member(program.outside)
  await until(
    () =>
      member.connect(free.origin, '').then(
        () => true,
        () => false,
      ),
    'web mode',
  )
  return member
}

export const use = (_: Program, use: Use, about: { name: string; shared: Member }) =>
  use(about.shared, about.name)
