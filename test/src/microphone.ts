/**
 * A microphone that the test speaks into, and a voice that speaks until the test lets it end:
 *
 *     const room = await withMicrophone(page)
 *     await room.speak()                       // a second of speech and the pause after it, in no time
 *     await expect.poll(room.spoken).toEqual(['Hello.'])
 *     await room.endSpeech()
 *
 * A page that is only allowed to use the microphone gets the browser's own fake, which says one real sentence.
 */
import type { Page } from 'puppeteer-core'

interface Room {
  tracks: MediaStreamTrack[]
  port?: MessagePort
  rate: number
  utterances: SpeechSynthesisUtterance[]
}
declare const room: Room

function furnish(): void {
  const room: Room = { tracks: [], rate: 0, utterances: [] }
  navigator.mediaDevices.getUserMedia = async () => {
    const { stream } = new AudioContext().createMediaStreamDestination()
    room.tracks.push(...stream.getTracks())
    return stream
  }
  class HandFed extends AudioWorkletNode {
    constructor(...given: ConstructorParameters<typeof AudioWorkletNode>) {
      super(...given)
      Object.defineProperty(this, 'port', { value: new MessageChannel().port1 })
      Object.assign(room, { port: this.port, rate: this.context.sampleRate })
    }
  }
  const none = { SpeechRecognition: undefined, webkitSpeechRecognition: undefined }
  Object.assign(globalThis, { room, AudioWorkletNode: HandFed, ...none })
  speechSynthesis.speak = (utterance) => {
    room.utterances.push(utterance)
    utterance.dispatchEvent(new Event('start'))
  }
}

function play(level: number, seconds: number): void {
  for (let played = 0; played < seconds * room.rate; played += 4096)
    room.port!.dispatchEvent(new MessageEvent('message', { data: new Float32Array(4096).fill(level) }))
}

export async function withMicrophone(page: Page) {
  await page.evaluate(furnish)
  const sound = (level: number, seconds: number) => page.evaluate(play, level, seconds)
  return {
    sound,
    speak: () => sound(0.1, 1).then(() => sound(0, 3.2)),
    isOn: () => page.evaluate(() => room.tracks.some(({ readyState }) => readyState === 'live')),
    unplug: () => page.evaluate(() => room.tracks.at(-1)!.dispatchEvent(new Event('ended'))),
    spoken: () => page.evaluate(() => room.utterances.map(({ text }) => text)),
    endSpeech: () => page.evaluate(() => room.utterances.at(-1)!.dispatchEvent(new Event('end'))),
  }
}
