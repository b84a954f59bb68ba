import { answer, type XServer } from './server.ts'

/** Since the last key or movement of the mouse; nothing where the server does not tell. */
export async function xIdleSeconds({ X, root }: XServer): Promise<number | undefined> {
  try {
    const saver = await answer<any>((done) => X.require('screen-saver', done))
    const { idle } = await answer<{ idle: number }>((done) => saver.QueryInfo(root, done))
    return idle / 1000
  } catch {}
}
