import dns from 'node:dns/promises'
import { type LookupFunction, Socket } from 'node:net'
import { vi } from 'vitest'

/**
 * A little internet: names with the addresses that they stand for, looked up in order (the last answer
 * stays). Connections that are allowed to go there end at this PC, at the port that they name.
 * `vi.restoreAllMocks()` ends it.
 */
export function fakeInternet(names: Record<string, string[][]>): void {
  const lookup = dns.lookup as (host: string, options: object) => Promise<unknown>
  vi.spyOn(dns, 'lookup').mockImplementation((async (host: string, options: object) => {
    const answers = names[host]
    if (!answers) return lookup(host, options)
    const answer = answers.length > 1 ? answers.shift()! : answers[0]
    return answer.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))
  }) as any)

  const { connect } = Socket.prototype
  vi.spyOn(Socket.prototype, 'connect').mockImplementation(function (this: Socket, ...args: any[]) {
    const options = Array.isArray(args[0]) ? args[0][0] : args[0]
    if (options.lookup && Object.hasOwn(names, options.host)) options.lookup = endingHere(options.lookup)
    return connect.apply(this, args as any)
  } as any)
}

const endingHere =
  (lookup: LookupFunction): LookupFunction =>
  (host, options, callback) =>
    lookup(host, options, (error) => {
      if (error) callback(error, '')
      else if (options.all) callback(null, [{ address: '127.0.0.1', family: 4 }])
      else callback(null, '127.0.0.1', 4)
    })
