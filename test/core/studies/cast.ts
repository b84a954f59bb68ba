/** Those who work on a study are all one model to the bench: it plays each of them by what they are asked. */
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer, Reply } from '../../fakes/model-server.ts'

export type Play = (call: ReceivedRequest) => Reply | Promise<Reply>
type RoleOf<Role> = (call: ReceivedRequest) => Role | undefined

export const played =
  <Role extends string>(roleOf: RoleOf<Role>, plays: Record<Role, Play>): Play =>
  (call) => {
    const role = roleOf(call)
    return role ? plays[role](call) : 'Fine.'
  }

export function cast<Role extends string>(
  model: ModelServer,
  roleOf: RoleOf<Role>,
  well: Record<Role, Play>,
) {
  /** From now on these roles are played otherwise, and all others well. */
  function play(roles: Partial<Record<Role, Play>> = {}): void {
    model.answer = played(roleOf, { ...well, ...roles })
  }
  play()
  const asked = (role: Role) => model.calls.filter((call) => roleOf(call) === role)
  return { play, asked }
}

/** Whoever is asked for the first time asks back, in place of what was ordered. */
export function askingBack<Role extends string, Given, Answer>(
  well: Record<Role, (given: Given) => Answer>,
): Record<Role, (given: Given) => Answer | string> {
  const withQuestion = ([role, play]: [string, (given: Given) => Answer]) => {
    let isNew = true
    return [
      role,
      (given: Given) => {
        if (!isNew) return play(given)
        isNew = false
        return 'Before I begin: which country do you live in?'
      },
    ]
  }
  return Object.fromEntries(Object.entries<(given: Given) => Answer>(well).map(withQuestion))
}
