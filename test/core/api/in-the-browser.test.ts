import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Bench, start } from '../../start.ts'

let bench: Bench
beforeAll(async () => {
  bench = await start()
})
afterAll(() => bench[Symbol.asyncDispose]())

async function upload(name: string, mime: string, body: BodyInit): Promise<string> {
  const response = await bench.fetch(`/api/upload?name=${name}&mime=${mime}`, { method: 'POST', body })
  return (await response.json()).id
}

/** Silence that lasts: as much data as a film. */
function longRecording(minutes: number): Buffer<ArrayBuffer> {
  const rate = 48_000
  const size = rate * 2 * 60 * minutes
  const file = Buffer.alloc(44 + size)
  file.write('RIFF', 0)
  file.writeUInt32LE(36 + size, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  file.writeUInt16LE(1, 20)
  file.writeUInt16LE(1, 22)
  file.writeUInt32LE(rate, 24)
  file.writeUInt32LE(rate * 2, 28)
  file.writeUInt16LE(2, 32)
  file.writeUInt16LE(16, 34)
  file.write('data', 36)
  file.writeUInt32LE(size, 40)
  return file
}

test('eight players can be wound on, and the interface stays quick beside them', async () => {
  const id = await upload('film.wav', 'audio/wav', longRecording(20))
  const page = await bench.page()
  const sizes: number[] = []
  page.on('response', (reply) => {
    if (reply.url().includes(id)) sizes.push(Number(reply.headers()['content-length']))
  })
  const places = await page.evaluate(
    async (id, token) => {
      const players = Array.from({ length: 8 }, (_, index) => {
        const player = document.createElement('video')
        player.preload = 'auto'
        player.src = `/api/files/${id}?t=${token}&player=${index}`
        document.body.append(player)
        return player
      })
      const happened = (player: HTMLVideoElement, name: string) =>
        new Promise((resolve, reject) => {
          player.addEventListener(name, resolve, { once: true })
          player.addEventListener('error', () => reject(new Error(player.error?.message)), { once: true })
        })
      await Promise.all(players.map((player) => player.readyState || happened(player, 'loadedmetadata')))
      await Promise.all(
        players.map((player, index) => {
          player.currentTime = 1000 + index
          return happened(player, 'seeked')
        }),
      )
      await fetch(`/api/state?t=${token}`)
      return players.map((player) => Math.round(player.currentTime))
    },
    id,
    bench.token,
  )
  expect(places).toEqual([1000, 1001, 1002, 1003, 1004, 1005, 1006, 1007])
  // A player that has enough leaves the rest of a long reply waiting, and there are only six connections.
  expect(Math.max(...sizes)).toBeLessThan(4 * 1024 * 1024)
})

test('a page that a stranger wrote runs no script at this address', async () => {
  const script = '<script>document.title = "ran"; parent.postMessage("ran", "*")</script>'
  const files = [
    await upload('a.html', 'text/html', script),
    await upload('a.svg', 'image/svg%2Bxml', `<svg xmlns="http://www.w3.org/2000/svg">${script}</svg>`),
    await upload(
      'a.xhtml',
      'application/xhtml%2Bxml',
      `<html xmlns="http://www.w3.org/1999/xhtml">${script}</html>`,
    ),
    await upload('a.txt', 'text/plain', `<html>${script}</html>`),
    await upload('a.mp3', 'audio/mpeg,text/html', script),
  ]
  for (const id of files) {
    const page = await bench.page(`/api/files/${id}?t=${bench.token}`)
    expect(await page.title()).not.toBe('ran')
    expect(page.url()).not.toContain(bench.token)
  }
})
