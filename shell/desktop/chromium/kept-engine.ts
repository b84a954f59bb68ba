import { type Engine, type EngineOptions, startEngine } from './engine.ts'
import type { Connection } from './protocol.ts'

/** One engine for whoever asks: it starts with the first, and anew when it has gone. */
export function keptEngine(options: EngineOptions, prepare: (connection: Connection) => Promise<unknown>) {
  let engine: Promise<Engine> | undefined

  async function start(): Promise<Engine> {
    const started = await startEngine(options)
    await prepare(started.connection)
    return started
  }

  return {
    running(): Promise<Engine> {
      if (engine) return engine
      const starting = start()
      const forget = () => {
        if (engine === starting) engine = undefined
      }
      starting.then(({ connection }) => connection.once('closed', forget), forget)
      engine = starting
      return starting
    },
    async end(): Promise<void> {
      const last = engine
      engine = undefined
      await (await last?.catch(() => null))?.end()
    },
  }
}
