import type { Connection } from './protocol.ts'

/**
 * Links into other programs make the engine ask, and without a window nobody says yes. Only for these does it
 * start the person's program unasked, from a frame, a script or a redirect alike.
 */
const UNASKED = ['mailto', 'news']
const NOWHERE = 'https://nowhere.invalid/'

/** For an engine's profile: it takes such links for those of a web application. */
export const NO_OTHER_PROGRAMS = {
  custom_handlers: {
    enabled: true,
    registered_protocol_handlers: UNASKED.map((protocol) => ({
      protocol,
      url: `${NOWHERE}%s`,
      default: true,
      is_allowed_in_incognito: true,
      security_level: 0,
      // In microseconds since 1601. It must name a time; which one does not matter.
      last_modified: '13400000000000000',
    })),
  },
}

/** The link that an address of that application stands for. */
export const linkBehind = (url: string): string | undefined =>
  url.startsWith(NOWHERE) ? decodeURIComponent(url.slice(NOWHERE.length)) : undefined

/** Calls off every load of that application, so that the page stays as it is. */
export async function dropLinksToPrograms(connection: Connection): Promise<void> {
  connection.on('Fetch.requestPaused', ({ requestId }) => {
    connection.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
  })
  await connection.send('Fetch.enable', { patterns: [{ urlPattern: `${NOWHERE}*` }] })
}
